/**
 * Decides whether the product may redirect the window to a sign-in page. A window that has reopened
 * its last page may be redirected once. Later such redirects mean that the session is lost, unless
 * the host or the organisation changes.
 */
import { summarizeUrlForLog } from "../instrumentation/auth-summaries.ts";
import { appendNavigationLog } from "../instrumentation/navigation-log.ts";
import type { NavigationState, ShellState } from "../shell-state.ts";

export interface AuthEntryDecision {
  /** `recover` cancels the redirect and loads the entry page. */
  readonly action: "allow" | "recover";
  readonly reason:
    | "org-switch"
    | "cross-subdomain"
    | "startup-auth-entry-handoff"
    | "startup-session-refresh-failed"
    | "mid-session-auth-entry";
  readonly clearLastUrl: boolean;
  readonly nextState: NavigationState;
}

/** Called when the server redirects the window to a sign-in page. */
export function decideAuthEntryRedirect(
  state: NavigationState,
  redirect: { readonly isOrgSwitchInFlight: boolean; readonly isCrossSubdomain: boolean },
): AuthEntryDecision {
  const allow = (reason: AuthEntryDecision["reason"], nextState = state) =>
    ({ action: "allow", reason, clearLastUrl: false, nextState }) as const;
  if (redirect.isOrgSwitchInFlight) return allow("org-switch");
  if (redirect.isCrossSubdomain) return allow("cross-subdomain");
  if (state.phase === "startup" && state.startupNavigationSource === "persisted-last-url") {
    return allow("startup-auth-entry-handoff", { ...state, phase: "handoff" });
  }
  return state.phase === "settled"
    ? {
        action: "recover",
        reason: "mid-session-auth-entry",
        clearLastUrl: true,
        nextState: state,
      }
    : {
        action: "recover",
        reason: "startup-session-refresh-failed",
        clearLastUrl: true,
        nextState: { ...state, phase: "settled" },
      };
}

/**
 * Marks the first sign-in as completed when a log line of the page says that the user is signed in.
 */
export function settleWhenSignedIn(
  shell: ShellState,
  record: Readonly<Record<string, unknown>>,
): void {
  const isReady =
    record["message"] === "renderer auth readiness" &&
    record["isLoaded"] === true &&
    record["isSignedIn"] === true;
  const { navigation, mainWindow } = shell;
  if (!isReady || navigation === undefined || navigation.phase === "settled") return;
  shell.navigation = { ...navigation, phase: "settled" };
  appendNavigationLog(shell, "startup-auth-settled", {
    source: "renderer-auth-readiness",
    url: mainWindow === undefined ? null : summarizeUrlForLog(mainWindow.page.url),
  });
}
