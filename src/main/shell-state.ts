/** What the parts of the shell share while the application runs. Every one of them is given this record. */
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
  /** True once a quit is decided, so that later requests pass without a question. Never cleared. */
  isQuitting: boolean;
  /** Withdraws the question whether to quit, while it is open. */
  quitQuestion: AbortController | undefined;
  /** Absent before the first window. */
  navigation: NavigationState | undefined;
  /** Until then the page switches to another organisation, which leads through sign-in pages. */
  orgSwitchEndsAt: number;
  /** The page has begun a sign-in that must not reuse the old session. Also kept in the window state. */
  isFreshSignInRequired: boolean;
  /** When the window began a sign-in in the system's browser that no link has ended. Also kept in the window state. */
  signInBegunAt: number | undefined;
  /** The page of a link that the person is asked about, or will be when there is a window. */
  signInQuestion: { readonly target: string; isShown: boolean } | undefined;
  /** The page of a link that came while no window was open: the next window's first page. */
  waitingDeepLink: string | undefined;
  /** The last page that a link has opened, and when. */
  handledDeepLink: { readonly target: string; readonly at: number } | undefined;
  /** The default font size of the present or last window, once there was one. */
  appliedFontSize: DesktopFontSize | undefined;
}

/** How far the window has come with its first sign-in. */
export interface NavigationState {
  readonly phase: "startup" | "handoff" | "settled";
  /** The page that the window started with, unless a link came first. */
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
