/**
 * Keeps the main window on the product's pages, and loads the entry page after a page has failed.
 */
import { errorMessage } from "../../base/error-cause.ts";
import { cutUrlParameters } from "../../base/log-redaction.ts";
import { isAppHostUrl } from "../../contract/web-origins.ts";
import type { AppWindow } from "../../platform/desktop.ts";
import { summarizeUrlForLog } from "../instrumentation/auth-summaries.ts";
import { logOncePerSecond } from "../instrumentation/limited-log.ts";
import { appendNavigationLog, logAuthCookies } from "../instrumentation/navigation-log.ts";
import type { ShellState } from "../shell-state.ts";
import { decideAuthEntryRedirect, type AuthEntryDecision } from "./auth-handoff.ts";
import { noteBegunSignIn } from "./begun-sign-in.ts";
import { buildInterceptedPage } from "./intercepted-page.ts";
import {
  decideNavigation,
  isSignInEntryUrl,
  isWaitlistUrl,
  marketingSiteRedirect,
  mayOpenExternally,
  type NavigationDecision,
} from "./navigation-policy.ts";
import { showUnopenedAddress } from "./unopened-address.ts";
import { updateWindowState } from "./window-state.ts";

const ORG_SWITCH_MS = 30_000;
/** The pause before the entry page is loaded for the second time in a row. It doubles each time. */
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;
/** After this time without a reload of the entry page, the next reload needs no pause. */
const PAUSE_RESET_MS = 30_000;

const ALLOWED_REDIRECT_EVENTS: Partial<Record<AuthEntryDecision["reason"], string>> = {
  "org-switch": "auth-redirect-allowed-org-switch",
  "cross-subdomain": "auth-redirect-allowed-cross-subdomain",
  "startup-auth-entry-handoff": "auth-redirect-allowed-startup-handoff",
};

export function guardNavigation(shell: ShellState, window: AppWindow): void {
  const { page } = window;
  const { settings } = shell;

  const entryPage = watchReturns(window, settings.entryUrl);
  // The entry page can redirect to a page from which we would return to the entry page. To avoid an
  // endless loop, the entry page is not loaded again while it is still loading.
  const mayReturn = (redirectUrl: string): boolean => {
    if (!entryPage.isLoading()) return true;
    const refused = summarizeUrlForLog(redirectUrl);
    console.warn("[recovery] the desktop entry URL was just loaded; going on with", refused);
    return false;
  };
  const recover = (reason: string): void => {
    console.warn("[recovery] loading desktop entry URL", {
      reason,
      currentUrl: summarizeUrlForLog(page.url),
      fallbackUrl: summarizeUrlForLog(settings.entryUrl),
    });
    entryPage.returnTo("[recovery] failed to load desktop entry URL:");
  };
  const leavesForMarketing = (url: string): boolean =>
    marketingSiteRedirect(url, settings) !== undefined;
  const returnFromMarketing = () =>
    entryPage.returnTo("[nav] failed to load marketing redirect target:");

  page.on("redirecting", (redirect) => {
    const { url } = redirect;
    if (leavesForMarketing(url) && mayReturn(url)) {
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

  // There is never a second window: an allowed page replaces the one that wanted to open it.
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

  // These listeners must come after those of `watchReturns`, which cancel a planned reload of the
  // entry page when any page loads.
  const interceptedPage = buildInterceptedPage(settings.entryUrl);
  const returnWhenSafe = () =>
    entryPage.returnTo("[nav] failed to load the entry page after an interception:");
  page.on("navigated", ({ url }) => {
    if (url === interceptedPage) returnWhenSafe();
  });
  page.on("loadFailed", ({ isMainFrame, hasInvalidCertificate }) => {
    if (!isMainFrame || !hasInvalidCertificate) return;
    if (page.url === interceptedPage) returnWhenSafe();
    else void loadPage(window, interceptedPage, "[nav] failed to tell of an interception:");
  });

  const logBlocked = logOncePerSecond((url: string, count) => {
    console.warn("[security] blocked frame navigation", { ...summarizeUrlForLog(url), count });
  });
  page.on("frameBlocked", ({ url }) => logBlocked(url));

  page.on("processGone", ({ reason, exitCode }) => {
    const currentUrl = summarizeUrlForLog(page.url);
    console.error("[renderer] process gone", { reason, exitCode, currentUrl });
    if (reason !== "clean-exit" && !window.isClosed) recover("render-process-gone");
  });
}

/**
 * Loads the entry page when `returnTo` is called. After repeated calls, as with a page that always
 * crashes, `returnTo` waits longer each time.
 */
function watchReturns(window: AppWindow, entryUrl: string) {
  let loading: Promise<void> | undefined;
  let waiting: NodeJS.Timeout | undefined;
  let lastReturnAt = -Infinity;
  let pauseMs = 0;
  const load = (failure: string) => {
    lastReturnAt = Date.now();
    pauseMs = Math.min(2 * pauseMs || FIRST_PAUSE_MS, LONGEST_PAUSE_MS);
    const own = loadPage(window, entryUrl, failure).then(() => {
      if (loading === own) loading = undefined;
    });
    loading = own;
  };
  const stopWaiting = () => clearTimeout(waiting);
  window.page.on("navigated", stopWaiting); // another page has been loaded meanwhile
  window.page.on("closed", stopWaiting);
  return {
    isLoading: () => loading !== undefined,
    returnTo(failure: string): void {
      stopWaiting();
      if (Date.now() - lastReturnAt >= PAUSE_RESET_MS) pauseMs = 0;
      if (pauseMs === 0) load(failure);
      else waiting = setTimeout(load, pauseMs, failure);
    },
  };
}

/** Opens an address in the user's own browser or mail client. Returns whether that worked. */
export async function openExternalIfAllowed(
  shell: ShellState,
  url: string,
  source: "renderer-bridge" | "window-open" | "navigation",
): Promise<boolean> {
  const { desktop, settings } = shell;
  if (!mayOpenExternally(url, settings)) {
    console.warn("[security] blocked shell.openExternal for non-allowlisted URL", {
      source,
      url: summarizeUrlForLog(url),
    });
    return false;
  }
  // Must come first: the link that ends the sign-in can arrive before `openExternally` resolves.
  noteBegunSignIn(shell, url);
  try {
    await desktop.openExternally(url);
    return true;
  } catch (error) {
    console.error("[nav] failed to open in the system browser:", loadFailure(error));
    void showUnopenedAddress(shell, url);
    return false;
  }
}

/**
 * Called when the page begins to switch to another organisation. Redirects to sign-in pages are
 * allowed for some time then.
 */
export function beginOrgSwitchWindow(shell: ShellState): void {
  shell.orgSwitchEndsAt = Date.now() + ORG_SWITCH_MS;
  console.log("[org-switch] marked in-flight", { expiresInMs: ORG_SWITCH_MS });
}

/** Returns the origin of the window's page, if it is a page of the product. */
export function currentAppOrigin({ mainWindow, settings }: ShellState): string | undefined {
  const url = mainWindow?.page.url ?? "";
  return isAppHostUrl(url, settings.isPackaged) ? new URL(url).origin : undefined;
}

const latestLoads = new WeakMap<AppWindow, Promise<void>>();

/**
 * Never rejects. Returns true if the window has nothing new to show: the address leads to no page,
 * for example to a download, and no later call loads another page.
 */
export async function loadPage(window: AppWindow, url: string, failure: string): Promise<boolean> {
  const load = window.page.load(url);
  latestLoads.set(window, load);
  try {
    await load;
  } catch (error) {
    const message = loadFailure(error);
    if (message.includes("ERR_ABORTED")) return latestLoads.get(window) === load;
    console.error(failure, message);
  }
  return false;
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
