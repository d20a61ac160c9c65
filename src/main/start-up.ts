/**
 * Opens the window while the browser is still starting. Most services start after the window. An
 * error in one service does not stop the others.
 */
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { initDesktopAnalytics } from "./instrumentation/analytics.ts";
import { findDeepLinkArgument, handleDeepLink } from "./links/deep-links.ts";
import { registerDesktopProtocol } from "./links/url-scheme.ts";
import type { HelperHost, LaunchGuardDecision, Service, UpdateService } from "./services.ts";
import type { ShellState } from "./shell-state.ts";
import { buildApplicationMenuTemplate } from "./window/menus.ts";
import { installWebSecurityPolicy } from "./window/web-security.ts";
import { createMainWindow, showMainWindow } from "./window/window.ts";

/** How long most services wait for the first page to show before they start. */
const FIRST_PAGE_WAIT_MS = 1_000;

export async function startUp(shell: ShellState, launch: LaunchGuardDecision): Promise<void> {
  const { desktop, settings, services } = shell;
  const { app } = desktop;
  const { isPackaged, platform, urlScheme } = settings;

  const menu = buildApplicationMenuTemplate(platform === "darwin", app.name);
  desktop.menus.setApplicationMenu(menu);
  await initDesktopAnalytics({
    appVersion: app.version,
    platform,
    userDataPath: app.folders.userData,
  }).catch((error: unknown) => console.warn("[desktop-analytics] failed to initialize", error));
  const consumed = services.installMarker.load().then((marker) => marker.consume());
  await consumed.catch((error: unknown) => {
    console.warn("[updater] failed to consume install marker", error);
  });
  const link = findDeepLinkArgument(process.argv, urlScheme);
  if (link !== undefined) handleDeepLink(shell, link);
  installWebSecurityPolicy(desktop.webSession, isPackaged);
  const startHost = (host: HelperHost) => host.start();
  // Start the RPC server before the window, whose page may ask for a port in its first script.
  await startPart(services.rpcServer, {
    failure: "[desktop-rpc] Failed to initialize:",
    start: startHost,
  });
  if (shell.isQuitting) return; // a window would start the browser again
  createMainWindow(shell);
  app.on("activated", () => {
    if (shell.mainWindow === undefined) showMainWindow(shell);
  });
  const isShown = new Promise<void>((resolve) => shell.mainWindow?.on("readyToShow", resolve));
  await app.whenReady();
  // The services below start many processes, which would slow down the browser.
  await Promise.race([isShown, delay(FIRST_PAGE_WAIT_MS)]);

  void registerDesktopProtocol(shell);
  await startPart(services.builtInPlugin, {
    failure: "[main] Failed to install bundled DCP plugins:",
    start: (plugin) => plugin.install(),
  });
  const started = Promise.all([
    startPart(services.agentServer, {
      failure: "[LocalAgentServer] Failed to start:",
      start: (server) => server.ensureStarted().catch(() => {}), // the error is already logged
    }),
    startPart(services.warehouseHost, {
      failure: "[warehouse-host] Failed to initialize:",
      start: startHost,
    }),
    startPart(services.sandboxHost, {
      failure: "[dcp-sandbox-host] Failed to initialize:",
      start: startHost,
    }),
    startPart(services.updater, {
      failure: "[updater] Failed to initialize:",
      start: (updater) => startUpdater(updater, launch),
    }),
  ]);
  if (isPackaged) return;
  desktop.registerShortcut("CommandOrControl+Shift+L", () => testAgent(shell));
  void started.then(() => tellWhereThingsAre(shell));
}

/** Never rejects: errors are logged. */
async function startPart<T>(
  service: Service<T>,
  part: {
    readonly failure: string;
    readonly start: (loaded: T) => unknown;
  },
): Promise<void> {
  try {
    await part.start(await service.load());
  } catch (error) {
    console.error(part.failure, error);
  }
}

/** Starts the updater. The page shows an error if that fails, or if the last update has failed. */
async function startUpdater(updater: UpdateService, launch: LaunchGuardDecision): Promise<void> {
  try {
    await updater.start();
  } catch (error) {
    console.error("[updater] Failed to initialize:", error);
    updater.mirrorFailure(error);
    return;
  }
  // If the state is not "idle", the page has already asked for a new check. That check retries the
  // failed update, so the user need not hear of it.
  if (launch.action !== "recover" || updater.getState().status !== "idle") return;
  const { targetVersion, fromVersion } = launch;
  updater.mirrorFailure(
    `Update ${targetVersion} did not finish. Kelto is still running ${fromVersion}. Retry the update.`,
  );
}

/** Prints addresses and folders in a developer's terminal, when everything has started. */
function tellWhereThingsAre({ desktop, settings }: ShellState): void {
  const { userData, logs } = desktop.app.folders;
  console.log(`[startup] Kelto is running.
  The window's page  ${settings.appOrigin}
  Your data          ${userData}
  The log            ${join(logs, "main.log")}`);
}

function testAgent({ services }: ShellState): void {
  console.log("[LocalAgent] Triggered via keyboard shortcut");
  const tested = services.agentServer.load().then((server) => server.testRuntime());
  tested.catch((error: unknown) => console.error("[LocalAgent] Shortcut handler error:", error));
}
