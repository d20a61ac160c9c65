/**
 * Settings that are fixed when the shell loads: addresses, the URL scheme, and this launch's
 * secrets.
 */
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { buildSettings } from "../contract/build-settings.ts";
import { developmentUrlScheme } from "./worktree-slug.ts";

/** The window's background colour, also before its first page has loaded. */
export const WINDOW_BACKGROUND = "#0a0a0a";

export interface ShellSettings {
  readonly isPackaged: boolean;
  readonly platform: NodeJS.Platform;
  /** The system opens links with this scheme in this application. */
  readonly urlScheme: string;
  /** The port on which a developer's own web application runs. */
  readonly devPort: string;
  readonly devFrontendOrigin: string;
  /** The page that the window opens first, and again after a page has failed. */
  readonly entryUrl: string;
  readonly appOrigin: string;
  /** Marks this launch's log entries about signing in. */
  readonly correlationId: string;
  /** The bearer token of the local agent server. */
  readonly localAgentToken: string;
  readonly windowStateFile: string;
  readonly navigationLogFile: string;
  /** The script that offers the page API, beside the main scripts. */
  readonly bridgeScript: string;
  /**
   * True if a development tool has just restarted the application. The window must not take the
   * focus then.
   */
  readonly isHotRestart: boolean;
}

/** Must be called after the developers' `.env` file has been read into `env`. */
export function readShellSettings(options: {
  readonly isPackaged: boolean;
  readonly platform: NodeJS.Platform;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly userData: string;
  readonly mainScripts: string;
  readonly worktreeSlug: string;
  readonly isHotRestart: boolean;
}): ShellSettings {
  const { isPackaged, platform, env, userData, mainScripts, worktreeSlug, isHotRestart } = options;
  const { devEntryPort, productDomain } = buildSettings;
  const urlScheme = isPackaged ? "halvex" : developmentUrlScheme(worktreeSlug);
  const devPort = env["VITE_PORT"] || "5173";
  const devFrontendOrigin = `http://localhost:${devPort}`;
  const configuredOrigin = originOf(env["DESKTOP_APP_ORIGIN"]) ?? originOf(env["PUBLIC_APP_URL"]);
  return {
    isPackaged,
    platform,
    urlScheme,
    devPort,
    devFrontendOrigin,
    entryUrl: isPackaged
      ? `https://auth.${productDomain}/desktop`
      : `http://localhost:${devEntryPort}/desktop?desktop_scheme=${urlScheme}`,
    appOrigin: isPackaged
      ? (configuredOrigin ?? `https://app.${productDomain}`)
      : devFrontendOrigin,
    correlationId: randomBytes(8).toString("hex"),
    localAgentToken: randomBytes(32).toString("hex"),
    windowStateFile: join(userData, "window-state.json"),
    navigationLogFile: join(userData, "desktop-navigation.log"),
    bridgeScript: join(mainScripts, "window-bridge.js"),
    isHotRestart,
  };
}

/**
 * `localhost:3000` without `http://` parses as an address with the scheme `localhost:`, and its
 * origin is "null".
 */
function originOf(address: string | undefined): string | undefined {
  const origin = URL.parse(address ?? "")?.origin;
  return origin === "null" ? undefined : origin;
}
