/** What the parts of the shell share while the application runs. Every one of them is given this record. */
import type { AppWindow, Desktop } from "../platform/desktop.ts";
import { createServices, type ServiceLoaders, type Services } from "./services.ts";
import type { ShellSettings } from "./shell-settings.ts";

export interface ShellState {
  readonly desktop: Desktop;
  readonly settings: ShellSettings;
  readonly services: Services;
  /** The one main window, while it is open. */
  mainWindow: AppWindow | undefined;
  /** True once a quit is decided, so that later requests pass without a question. Never cleared. */
  isQuitting: boolean;
  /** Absent before the first window. */
  navigation: NavigationState | undefined;
  /** The page of a link that came while no window was open: the next window's first page. */
  waitingDeepLink: string | undefined;
  /** The default font size of the present or last window, once there was one. */
  appliedFontSize: number | undefined;
}

/** How far the window has come with its first sign-in. */
export interface NavigationState {
  readonly phase: "startup" | "handoff" | "settled";
  /** The page that the window started with, unless a link came first. */
  readonly originalUrl: string;
  readonly startupNavigationSource: StartupNavigationSource;
}
export type StartupNavigationSource = "pending-deep-link" | "persisted-last-url" | "default-url";

export function createShellState(
  desktop: Desktop,
  settings: ShellSettings,
  loaders: ServiceLoaders,
): ShellState {
  return {
    desktop,
    settings,
    services: createServices(loaders),
    mainWindow: undefined,
    isQuitting: false,
    navigation: undefined,
    waitingDeepLink: undefined,
    appliedFontSize: undefined,
  };
}
