/**
 * What happens once this process is the application: the window first, already while the browser starts,
 * and then everything that can follow it. A part that fails, takes long or is not built yet never holds up
 * the window.
 */
import { setTimeout as delay } from "node:timers/promises";
import { initDesktopAnalytics } from "./instrumentation/analytics.ts";
import { findDeepLinkArgument, handleDeepLink } from "./links/deep-links.ts";
import { buildApplicationMenuTemplate } from "./window/menus.ts";
import type { HelperHost, LaunchGuardDecision, Service, Updater } from "./services.ts";
import type { ShellState } from "./shell-state.ts";
import { registerDesktopProtocol } from "./links/url-scheme.ts";
import { installWebSecurityPolicy } from "./window/web-security.ts";
import { createMainWindow, showMainWindow } from "./window/window.ts";

/** So long the other parts of the application wait for a page. */
const FIRST_PAGE_MS = 1_000;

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
  if (services.installMarker.isBuilt) {
    const consumed = services.installMarker.load().then((marker) => marker.consume());
    await consumed.catch((error: unknown) => {
      console.warn("[updater] failed to consume install marker", error);
    });
  }
  const link = findDeepLinkArgument(process.argv, urlScheme);
  if (link !== undefined) handleDeepLink(shell, link);
  installWebSecurityPolicy(desktop.webSession, isPackaged);
  const startHost = (host: HelperHost) => host.start();
  // Before the window, because its page may ask for a port in its first script.
  await startPart(services.rpcServer, {
    name: "desktop RPC server",
    failure: "[desktop-rpc] Failed to initialize:",
    start: startHost,
  });
  createMainWindow(shell);
  app.on("activated", () => {
    if (shell.mainWindow === undefined) showMainWindow(shell);
  });
  const isShown = new Promise<void>((resolve) => shell.mainWindow?.on("readyToShow", resolve));
  await app.whenReady();
  // What follows starts many processes, which would take the processor from the browser.
  await Promise.race([isShown, delay(FIRST_PAGE_MS)]);

  void registerDesktopProtocol(shell);
  await startPart(services.builtInPlugin, {
    name: "built-in plugin",
    failure: "[main] Failed to install bundled DCP plugins:",
    start: (plugin) => plugin.install(),
  });
  void startPart(services.agentServer, {
    name: "local agent server",
    failure: "[LocalAgentServer] Failed to start:",
    start: (server) => server.ensureStarted().catch(() => {}), // logged there already
  });
  void startPart(services.warehouseHost, {
    name: "warehouse host",
    failure: "[warehouse-host] Failed to initialize:",
    start: startHost,
  });
  void startPart(services.sandboxHost, {
    name: "plugin sandbox host",
    failure: "[dcp-sandbox-host] Failed to initialize:",
    start: startHost,
  });
  void startPart(services.updater, {
    name: "updater",
    failure: "[updater] Failed to initialize:",
    start: (updater) => startUpdater(updater, launch),
  });
  if (!isPackaged) desktop.registerShortcut("CommandOrControl+Shift+L", () => testAgent(shell));
}

/** Never fails. */
async function startPart<T>(
  service: Service<T>,
  part: {
    readonly name: string;
    readonly failure: string;
    readonly start: (loaded: T) => unknown;
  },
): Promise<void> {
  if (!service.isBuilt) {
    console.log(`[startup] The ${part.name} is not built yet; going on without it`);
    return;
  }
  try {
    await part.start(await service.load());
  } catch (error) {
    console.error(part.failure, error);
  }
}

/** The window shows what went wrong, also with an installation before this launch. */
async function startUpdater(updater: Updater, launch: LaunchGuardDecision): Promise<void> {
  let failure: unknown;
  try {
    await updater.start();
    if (launch.action !== "recover") return;
    const { targetVersion, fromVersion } = launch;
    failure = `Update ${targetVersion} did not finish. Kelto is still running ${fromVersion}. Retry the update.`;
  } catch (error) {
    console.error("[updater] Failed to initialize:", error);
    failure = error;
  }
  await updater.mirrorFailure(failure).catch((error: unknown) => {
    console.error("[updater] Failed to mirror startup error:", error);
  });
}

function testAgent({ services }: ShellState): void {
  console.log("[LocalAgent] Triggered via keyboard shortcut");
  const tested = services.agentServer.load().then((server) => server.testRuntime());
  tested.catch((error: unknown) => console.error("[LocalAgent] Shortcut handler error:", error));
}
