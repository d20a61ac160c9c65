/**
 * Gives the code that works for the cloud what it needs from the application. That code does
 * nothing before the user has signed in.
 */
import { setUpWarehouseApplication } from "../../warehouse/application.ts";
import { setClerkTokenProvider } from "../../warehouse/cloud-work/connection/session.ts";
import { requestClerkTokenFromWindow } from "../identity-tokens/clerk-token.ts";
import { setReportedUser } from "../instrumentation/crash-reports.ts";
import { emitDesktopLogCanary } from "../instrumentation/instrument.ts";
import type { ShellState } from "../shell-state.ts";

export function setUpCloudWork(shell: ShellState, devWorktree: string | undefined): void {
  const { desktop, services } = shell;
  setUpWarehouseApplication({
    desktop,
    loadWarehouseHost: () => services.warehouseHost.load(),
    async agentServer() {
      const server = await services.agentServer.load();
      if (shell.isQuitting) throw new Error("The application is quitting");
      return server.ensureStarted();
    },
    reportIdentity: setReportedUser,
    logCanary: emitDesktopLogCanary,
    devWorktree,
  });
  setClerkTokenProvider(() => requestClerkTokenFromWindow(shell));
}
