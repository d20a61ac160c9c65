/** The state that all parts of the main process share while the application runs. */
import type { AppWindow, Desktop } from "../platform/desktop.ts";
import { DeepLinkProtocolRegistry } from "./links/deep-link-protocols.ts";
import type { Service, Services } from "./services.ts";
import type { ShellSettings } from "./shell-settings.ts";
import type { DesktopFontSize } from "./window/font-size-pref.ts";
import { readWindowState } from "./window/window-state.ts";

export interface ShellState {
  readonly desktop: Desktop;
  readonly settings: ShellSettings;
  readonly services: Services;
  readonly deepLinkProtocols: DeepLinkProtocolRegistry;
  /** The one main window, while it is open. */
  mainWindow: AppWindow | undefined;
  /** True once the application is sure to quit, so that later requests to quit ask no question. */
  isQuitting: boolean;
  /** Aborting it closes the dialog that asks whether to quit. */
  quitQuestion: AbortController | undefined;
  /** Absent before the first window. */
  navigation: NavigationState | undefined;
  /**
   * Until this time, redirects to sign-in pages are allowed, because the page is switching to
   * another organisation.
   */
  orgSwitchEndsAt: number;
  /**
   * True if the next sign-in must not reuse the old session. Also kept in the window state file.
   */
  isFreshSignInRequired: boolean;
  /**
   * When the user began to sign in through the system's browser. Undefined once a link has ended
   * that sign-in. Also kept in the window state file.
   */
  signInBegunAt: number | undefined;
  /**
   * The page of a link that wants to sign the user in. The user is asked first, when there is a
   * window.
   */
  signInQuestion: { readonly target: string; isShown: boolean } | undefined;
  /** The page of a link that came while no window was open. The next window opens it. */
  waitingDeepLink: string | undefined;
  /** The last page that a link has opened, and when. */
  handledDeepLink: { readonly target: string; readonly at: number } | undefined;
  /** The default font size of the newest window. Undefined before the first window. */
  appliedFontSize: DesktopFontSize | undefined;
}

/** How far the window's first sign-in has come. `auth-handoff.ts` changes the phase. */
export interface NavigationState {
  readonly phase: "startup" | "handoff" | "settled";
  /**
   * The page that the window opens first unless a link is waiting: the last page of the previous
   * window, or the entry page.
   */
  readonly originalUrl: string;
  readonly startupNavigationSource: StartupNavigationSource;
}
export type StartupNavigationSource = "pending-deep-link" | "persisted-last-url" | "default-url";

/** How each service is loaded. */
export type ServiceLoaders = {
  readonly [Name in keyof Services]: (shell: ShellState) => ReturnType<Services[Name]["load"]>;
};

export function createShellState(
  parts: Pick<ShellState, "desktop" | "settings">,
  loaders: ServiceLoaders,
): ShellState {
  const service = <T>(load: (shell: ShellState) => Promise<T>) => onFirstUse(() => load(shell));
  const shell: ShellState = {
    ...parts,
    services: {
      installMarker: service(loaders.installMarker),
      rpcServer: service(loaders.rpcServer),
      builtInPlugin: service(loaders.builtInPlugin),
      agentServer: service(loaders.agentServer),
      aiTracing: service(loaders.aiTracing),
      warehouseHost: service(loaders.warehouseHost),
      sandboxHost: service(loaders.sandboxHost),
      updater: service(loaders.updater),
    },
    deepLinkProtocols: new DeepLinkProtocolRegistry(),
    mainWindow: undefined,
    isQuitting: false,
    quitQuestion: undefined,
    navigation: undefined,
    orgSwitchEndsAt: 0,
    isFreshSignInRequired: false,
    signInBegunAt: readWindowState(parts.settings.windowStateFile).signInBegunAt,
    signInQuestion: undefined,
    waitingDeepLink: undefined,
    handledDeepLink: undefined,
    appliedFontSize: undefined,
  };
  return shell;
}

function onFirstUse<T>(start: () => Promise<T>): Service<T> {
  let loading: Promise<T> | undefined;
  let loaded: T | undefined;
  const load = async () => {
    loaded = await start();
    return loaded;
  };
  return {
    load() {
      loading ??= load().catch((error: unknown) => {
        loading = undefined;
        throw error;
      });
      return loading;
    },
    get loaded() {
      return loaded;
    },
  };
}
