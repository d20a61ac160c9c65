/** What is decided once, while the shell loads: addresses, the URL scheme, and this launch's secrets. */
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { buildSettings } from "../contract/build-settings.ts";
import { developmentUrlScheme } from "./worktree-slug.ts";

/** Of the window, and of what the browser shows before its page has come. */
export const WINDOW_BACKGROUND = "#0a0a0a";

export interface ShellSettings {
  readonly isPackaged: boolean;
  readonly platform: NodeJS.Platform;
  /** Links of this scheme come back to this application. */
  readonly urlScheme: string;
  /** The port of the web application that developers run. */
  readonly devPort: string;
  readonly devFrontendOrigin: string;
  /** Where the window starts, and where it returns to when a page has failed. */
  readonly entryUrl: string;
  readonly appOrigin: string;
  /** Marks all that is logged about signing in during this launch. */
  readonly correlationId: string;
  /** The bearer token of the local agent server. */
  readonly localAgentToken: string;
  readonly windowStateFile: string;
  readonly navigationLogFile: string;
  /** The script that offers the page API, beside the main scripts. */
  readonly bridgeScript: string;
  /** A developer's tool has just restarted the application: the window must not take the focus. */
  readonly isHotRestart: boolean;
}

/** Reads the environment, so the developers' environment file must have been read before. */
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

/** Without its scheme an address such as `localhost:3000` can parse, but has no origin. */
function originOf(address: string | undefined): string | undefined {
  const origin = URL.parse(address ?? "")?.origin;
  return origin === "null" ? undefined : origin;
}
