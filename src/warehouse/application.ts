/** What this folder needs from the rest of the application, which sets it at start-up. */
import { join } from "node:path";
import type { Desktop } from "../platform/desktop.ts";
import type { WarehouseOperations } from "./host/warehouse-host.ts";

export interface WarehouseApplication {
  readonly desktop: Pick<Desktop, "app" | "openExternally" | "secretStorage">;
  readonly loadWarehouseHost: () => Promise<WarehouseOperations>;
  /** Waits for the agent server to start. Rejects if that fails, or if the application quits. */
  readonly agentServer: () => Promise<{ readonly baseUrl: string; readonly authToken: string }>;
  /** Tells the crash reports who is signed in. Undefined means that nobody is. */
  readonly reportIdentity: (
    identity: { readonly userId: string; readonly orgId: string } | undefined,
  ) => void;
  readonly logCanary: (name: string) => void;
  /** In development builds, the checkout whose background agents this desktop runs. */
  readonly devWorktree: string | undefined;
}

let registered: WarehouseApplication | undefined;

/** Must be called before `warehouseApplication`. A second call replaces the first. */
export function setUpWarehouseApplication(handedIn: WarehouseApplication): void {
  registered = handedIn;
}

export function warehouseApplication(): WarehouseApplication {
  if (registered === undefined) throw new Error("setUpWarehouseApplication has not been called");
  return registered;
}

export function userDataPath(...names: readonly string[]): string {
  return join(warehouseApplication().desktop.app.folders.userData, ...names);
}
