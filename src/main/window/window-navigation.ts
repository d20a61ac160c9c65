/** Keeps the main window on the product's pages, and brings it back to one when a page has failed. */
import { errorMessage } from "../../base/error-cause.ts";
import { cutUrlParameters } from "../../base/log-redaction.ts";
import { isAppHostUrl } from "../../contract/web-origins.ts";
import type { AppWindow } from "../../platform/desktop.ts";
import { decideAuthEntryRedirect, type AuthEntryDecision } from "./auth-handoff.ts";
import { summarizeUrlForLog } from "../instrumentation/auth-summaries.ts";
import type { ShellState } from "../shell-state.ts";
import { appendNavigationLog, logAuthCookies } from "../instrumentation/navigation-log.ts";
import {
  decideNavigation,
  isSignInEntryUrl,
  isWaitlistUrl,
  marketingSiteRedirect,
  mayOpenExternally,
  type NavigationDecision,
} from "./navigation-policy.ts";
import { updateWindowState } from "./window-state.ts";

const ORG_SWITCH_MS = 30_000;
/** Loads that follow each other faster than this are one chain, whatever causes them. */
const CHAIN_PAUSE_MS = 5_000;

const ALLOWED_REDIRECT_EVENTS: Partial<Record<AuthEntryDecision["reason"], string>> = {
  "org-switch": "auth-redirect-allowed-org-switch",
  "cross-subdomain": "auth-redirect-allowed-cross-subdomain",
  "startup-auth-entry-handoff": "auth-redirect-allowed-startup-handoff",
};

export function guardNavigation(shell: ShellState, window: AppWindow): void {
  const { page } = window;
  const { settings } = shell;

  // The entry page can itself be redirected to what leads back to it. So it is loaded once in a chain.
  let chainEndsAt = 0;
  const returnToEntryPage = (failure: string): void => {
    chainEndsAt = Infinity;
    void loadPage(window, settings.entryUrl, failure).then(() => {
      chainEndsAt = Date.now() + CHAIN_PAUSE_MS;
    });
  };
  const mayReturn = (url: string): boolean => {
    if (Date.now() >= chainEndsAt) return true;
    const refused = summarizeUrlForLog(url);
    console.warn("[recovery] the desktop entry URL was just loaded; going on with", refused);
    return false;
  };
  const recover = (reason: string): void => {
    console.warn("[recovery] loading desktop entry URL", {
      reason,
      currentUrl: summarizeUrlForLog(page.url),
      fallbackUrl: summarizeUrlForLog(settings.entryUrl),
    });
    returnToEntryPage("[recovery] failed to load desktop entry URL:");
  };
  const leavesForMarketing = (url: string): boolean =>
    marketingSiteRedirect(url, settings) !== undefined && mayReturn(url);
  const returnFromMarketing = () =>
    returnToEntryPage("[nav] failed to load marketing redirect target:");

  page.on("redirecting", (redirect) => {
    const { url } = redirect;
    if (leavesForMarketing(url)) {
      redirect.cancel();
      returnFromMarketing();
      return;
    }
    if (!isSignInEntryUrl(url, settings) && !isWaitlistUrl(url, settings)) return;
    const state = shell.navigation ?? {
      phase: "startup",
      originalUrl: page.url || settings.entryUrl,
      startupNavigationSource: "default-url",
    };
    const { action, reason, clearLastUrl, nextState } = decideAuthEntryRedirect(state, {
      isOrgSwitchInFlight: isOrgSwitchInFlight(shell),
      isCrossSubdomain: isOtherHost(page.url, url),
    });
    shell.navigation = nextState;
    const entry = {
      firstStartupNavigation: state.phase === "startup",
      redirect: summarizeUrlForLog(url),
      from: page.url === "" ? null : summarizeUrlForLog(page.url),
      reason,
    };
    const allowedEvent = ALLOWED_REDIRECT_EVENTS[reason];
    if (action === "allow" && allowedEvent !== undefined) {
      appendNavigationLog(shell, allowedEvent, entry);
    } else if (mayReturn(url)) {
      redirect.cancel();
      void logAuthCookies(shell, "auth-redirect-cookies");
      if (clearLastUrl) updateWindowState(settings.windowStateFile, { lastUrl: undefined });
      appendNavigationLog(shell, "auth-redirect-recovered", { clearLastUrl, ...entry });
      recover("auth-redirect");
    }
  });

  page.on("navigating", (navigation) => {
    const { url } = navigation;
    if (leavesForMarketing(url)) {
      navigation.cancel();
      returnFromMarketing();
      return;
    }
    const decision = decide(shell, url);
    if (decision === "in-window") return;
    navigation.cancel();
    if (decision === "open-external") void openExternalIfAllowed(shell, url, "navigation");
    else console.warn("[security] blocked main-frame navigation", summarizeUrlForLog(url));
  });

  // Never a second window: what may be shown takes the place of the page that asked.
  page.on("newWindow", ({ url }) => {
    if (leavesForMarketing(url)) return returnFromMarketing();
    const decision = decide(shell, url);
    if (decision === "in-window") {
      void loadPage(window, url, "[nav] failed to load window.open target:");
    } else if (decision === "open-external") {
      void openExternalIfAllowed(shell, url, "window-open");
    } else {
      console.warn("[security] blocked window.open target", summarizeUrlForLog(url));
    }
  });

  page.on("frameBlocked", ({ url }) => {
    console.warn("[security] blocked frame navigation", summarizeUrlForLog(url));
  });

  page.on("processGone", ({ reason, exitCode }) => {
    const currentUrl = summarizeUrlForLog(page.url);
    console.error("[renderer] process gone", { reason, exitCode, currentUrl });
    // A page that crashes whenever it is loaded would otherwise crash for ever.
    const isOver = reason === "clean-exit" || window.isClosed;
    if (!isOver && mayReturn(page.url)) recover("render-process-gone");
  });
}

/** Opens an address in the user's own browser or mail client. Answers whether it was opened. */
export async function openExternalIfAllowed(
  { desktop, settings }: ShellState,
  url: string,
  source: "renderer-bridge" | "window-open" | "navigation",
): Promise<boolean> {
  if (!mayOpenExternally(url, settings)) {
    console.warn("[security] blocked shell.openExternal for non-allowlisted URL", {
      source,
      url: summarizeUrlForLog(url),
    });
    return false;
  }
  try {
    await desktop.openExternally(url);
    return true;
  } catch (error) {
    console.error("[nav] failed to open in the system browser:", loadFailure(error));
    return false;
  }
}

/** The page is about to switch to another organisation, which leads through sign-in pages. */
export function beginOrgSwitchWindow(shell: ShellState): void {
  shell.orgSwitchEndsAt = Date.now() + ORG_SWITCH_MS;
  console.log("[org-switch] marked in-flight", { expiresInMs: ORG_SWITCH_MS });
}

/** The origin of the page in the window, while that is one of the product. */
export function currentAppOrigin({ mainWindow, settings }: ShellState): string | undefined {
  const url = mainWindow?.page.url ?? "";
  return isAppHostUrl(url, settings.isPackaged) ? new URL(url).origin : undefined;
}

/** Never fails. A load that another one replaced is no failure. */
export async function loadPage(window: AppWindow, url: string, failure: string): Promise<void> {
  await window.page.load(url).catch((error: unknown) => {
    const message = loadFailure(error);
    if (!message.includes("ERR_ABORTED")) console.error(failure, message);
  });
}

function decide(shell: ShellState, url: string): NavigationDecision {
  const { isPackaged } = shell.settings;
  const isSwitching = isOrgSwitchInFlight(shell);
  const isSigningIn = isSwitching || shell.navigation?.phase === "handoff";
  const decision = decideNavigation(url, { isPackaged, isSigningIn });
  if (isSwitching && decision === "in-window" && isSignInEntryUrl(url, shell.settings)) {
    appendNavigationLog(shell, "auth-nav-allowed-org-switch", { url: summarizeUrlForLog(url) });
  }
  return decision;
}

const isOrgSwitchInFlight = ({ orgSwitchEndsAt }: ShellState) => Date.now() < orgSwitchEndsAt;

function isOtherHost(from: string, to: string): boolean {
  const [fromHost, toHost] = [URL.parse(from)?.host, URL.parse(to)?.host];
  return Boolean(fromHost && toHost) && fromHost !== toHost;
}

const loadFailure = (error: unknown) => cutUrlParameters(errorMessage(error));
