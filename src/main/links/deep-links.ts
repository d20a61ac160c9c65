/** Opens links of the application's own URL scheme in the main window. */
import { Schema } from "effect";
import { AuthCallbackPayload } from "../../contract/desktop-contract/auth-callback.ts";
import { captureAuthCallbackConsumed } from "../instrumentation/analytics.ts";
import { summarizeUrlForLog } from "../instrumentation/auth-summaries.ts";
import { addBreadcrumb, reportMessage } from "../instrumentation/crash-reports.ts";
import { appendNavigationLog } from "../instrumentation/navigation-log.ts";
import type { ShellState } from "../shell-state.ts";
import { endBegunSignIn, isSignInTarget } from "../window/begun-sign-in.ts";
import { askBeforeSignIn } from "../window/sign-in-question.ts";
import { currentAppOrigin, loadPage } from "../window/window-navigation.ts";
import { dispatchDeepLink } from "./deep-link-protocols.ts";
import {
  authCallbackAppUrl,
  callbackDeepLinkAppUrl,
  chatDeepLinkAppUrl,
} from "./deep-link-urls.ts";

/**
 * For this time, the same sign-in link is ignored: its ticket works only once, and some browsers
 * open a link twice.
 */
const DUPLICATE_MS = 120_000;

/** The first argument that is a link of the application's own scheme. */
export function findDeepLinkArgument(args: readonly string[], scheme: string): string | undefined {
  return args.find((argument) => isDeepLink(argument, scheme));
}

/**
 * Returns the arguments for a restart. Links are left out, because they have been opened already,
 * and a sign-in ticket works only once.
 */
export function relaunchArguments({ settings }: ShellState): string[] {
  return process.argv.slice(2).filter((argument) => !isDeepLink(argument, settings.urlScheme));
}

const isDeepLink = (argument: string, scheme: string) => argument.startsWith(`${scheme}://`);

export function registerAuthCallback(shell: ShellState): void {
  const { urlScheme, appOrigin } = shell.settings;
  shell.deepLinkProtocols.register({
    host: "auth-callback",
    decode: Schema.decodeUnknownSync(AuthCallbackPayload),
    handler: (_payload, { url }) => {
      const target = authCallbackAppUrl(url.href, urlScheme, appOrigin);
      if (target !== undefined) openDeepLinkTarget(shell, target);
    },
  });
}

/** Handles every link that the system opens in this application. Never throws. */
export function handleDeepLink(shell: ShellState, link: string): void {
  const { settings } = shell;
  const deepLink = summarizeUrlForLog(link);
  console.log("[deep-link] received:", deepLink);
  appendNavigationLog(shell, "deep-link-received", { deepLink });

  const result = dispatchDeepLink(
    link,
    settings.urlScheme,
    shell.deepLinkProtocols,
    summarizeUrlForLog,
  );
  const { kind } = result;
  const record = kind === "silent-drop" ? result : { kind, host: result.host };
  const hasFailed = kind === "validation-failed" || kind === "handler-error";
  appendNavigationLog(shell, "deep-link-dispatch-result", record);
  addBreadcrumb({
    category: "deep-link.dispatch",
    message: `deep-link ${kind}`,
    level: hasFailed ? "error" : "info",
    data: record,
  });

  if (kind === "dispatched") {
    captureAuthCallbackConsumed(link);
  } else if (kind === "validation-failed") {
    console.warn(`[deep-link] schema validation failed for host=${result.host}`);
    recover(shell, result.host, "validation_failed");
  } else if (kind === "handler-error") {
    console.warn(`[deep-link] handler error for host=${result.host}`);
    recover(shell, result.host, "handler_error");
  } else if ("reason" in result && result.reason === "unknown-host") {
    const appOrigin = pageOrigin(shell);
    const target =
      callbackDeepLinkAppUrl(link, settings.urlScheme, appOrigin) ??
      chatDeepLinkAppUrl(link, settings.urlScheme, appOrigin);
    if (target !== undefined) openDeepLinkTarget(shell, target);
  }
}

/**
 * Shows the page in the main window, or in the next one if none is open. A page that signs the user
 * in opens only if the user has begun a sign-in here, or agrees to it.
 */
export function openDeepLinkTarget(shell: ShellState, target: string): void {
  const summary = summarizeUrlForLog(target);
  console.log("[deep-link] target:", summary);
  appendNavigationLog(shell, "deep-link-target-resolved", { target: summary });

  const { mainWindow } = shell;
  const now = Date.now();
  if (isSuppressedDuplicateAuthTarget(target, shell.handledDeepLink, now)) {
    console.log("[deep-link] suppressed duplicate desktop auth target");
    appendNavigationLog(shell, "deep-link-duplicate-suppressed", { target: summary });
    mainWindow?.restoreAndFocus();
    return;
  }
  shell.handledDeepLink = { target, at: now };
  if (isSignInTarget(target) && !endBegunSignIn(shell)) {
    askBeforeSignIn(shell, target);
  } else if (mainWindow === undefined) {
    shell.waitingDeepLink = target;
  } else {
    void loadPage(mainWindow, target, "[deep-link] failed to load target:");
    mainWindow.restoreAndFocus();
  }
}

function isSuppressedDuplicateAuthTarget(
  target: string,
  last: ShellState["handledDeepLink"],
  now: number,
): boolean {
  return target === last?.target && now - last.at <= DUPLICATE_MS && isSignInTarget(target);
}

/** Opens the product's page for failed sign-ins. */
function recover(
  shell: ShellState,
  host: string,
  reason: "validation_failed" | "handler_error",
): void {
  const failure = reason.replace("_", "-");
  reportMessage(`deep-link-callback-${failure}`, { host });
  const target = new URL("/desktop-auth", pageOrigin(shell));
  target.searchParams.set("desktop_recovery", reason);
  openDeepLinkTarget(shell, target.href);
}

const pageOrigin = (shell: ShellState) => currentAppOrigin(shell) ?? shell.settings.appOrigin;
