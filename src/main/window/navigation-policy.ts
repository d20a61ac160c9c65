/**
 * Decides which addresses open in the window, which open in the system's browser, and which are
 * blocked.
 */
import {
  isAllowedOAuthProviderUrl,
  isAppHostUrl,
  isAtOrBelow,
  isDocsUrl,
  isIdentityProviderUrl,
  isLoopbackUrl,
  isMarketingUrl,
  isProductMarketingUrl,
  SIGN_IN_ENTRY_PATHS,
} from "../../contract/web-origins.ts";
import type { ShellSettings } from "../shell-settings.ts";

export type NavigationDecision = "in-window" | "open-external" | "block";
type Build = Pick<ShellSettings, "isPackaged">;

const SIGN_IN_PAGES = [...SIGN_IN_ENTRY_PATHS, "/desktop", "/desktop-auth"];
/** Pages that are only steps of a sign-in. The next launch does not reopen them. */
const PASSING_PATHS = [...SIGN_IN_ENTRY_PATHS, "/redirect", "/desktop-auth", "/onboarding"];

/**
 * Keeps sign-in pages in the window while the user signs in there. Otherwise they open in the
 * system's browser.
 */
export function decideNavigation(
  url: string,
  { isPackaged, isSigningIn }: Build & { readonly isSigningIn: boolean },
): NavigationDecision {
  return isSigningIn && isSignInEntryUrl(url, { isPackaged })
    ? "in-window"
    : classifyNavigationTarget(url, { isPackaged });
}

/** The order of the rules matters: the first one that matches decides. */
export function classifyNavigationTarget(url: string, build: Build): NavigationDecision {
  if (
    isDocsUrl(url) ||
    (isMarketingUrl(url) && isAtOrBelow(pathOf(url), ["/security"])) ||
    isWaitlistUrl(url, build) ||
    isIdentityProviderUrl(url) ||
    isAllowedOAuthProviderUrl(url) ||
    isSignInEntryUrl(url, build)
  ) {
    return "open-external";
  }
  if (isAppHostUrl(url, build.isPackaged)) return "in-window";
  return isExternallyOpenableUrl(url, build) ? "open-external" : "block";
}

export function mayOpenExternally(url: string, build: Build): boolean {
  return (
    isAppHostUrl(url, build.isPackaged) ||
    isIdentityProviderUrl(url) ||
    isAllowedOAuthProviderUrl(url) ||
    isExternallyOpenableUrl(url, build)
  );
}

export function isSignInEntryUrl(url: string, { isPackaged }: Build): boolean {
  return isAppHostUrl(url, isPackaged) && isAtOrBelow(pathOf(url), SIGN_IN_ENTRY_PATHS);
}

/** Returns whether users sign in on this page of the window. */
export function isSignInPage(url: string, { isPackaged }: Build): boolean {
  return isAppHostUrl(url, isPackaged) && isAtOrBelow(pathOf(url), SIGN_IN_PAGES);
}

export function isWaitlistUrl(url: string, { isPackaged }: Build): boolean {
  return isPackaged && isMarketingUrl(url) && isAtOrBelow(pathOf(url), ["/waitlist"]);
}

/** Returns the page that the window shows instead of the product's marketing pages. */
export function marketingSiteRedirect(
  url: string,
  { isPackaged, entryUrl }: Pick<ShellSettings, "isPackaged" | "entryUrl">,
): string | undefined {
  const isMarketing = isPackaged && isProductMarketingUrl(url);
  return isMarketing && !isAtOrBelow(pathOf(url), ["/desktop"]) ? entryUrl : undefined;
}

/**
 * Returns whether the next launch can reopen this page. Paths are compared by their first letters,
 * so `/loginx` counts as `/login`.
 */
export function isRestorableLastUrl(
  url: string,
  { isPackaged, devPort }: Pick<ShellSettings, "isPackaged" | "devPort">,
): boolean {
  if (!isAppHostUrl(url, isPackaged)) return false;
  const isThere = isPackaged
    ? !isMarketingUrl(url) && !pathOf(url).startsWith("/desktop")
    : isLoopbackUrl(url) && URL.parse(url)?.port === devPort;
  return isThere && !PASSING_PATHS.some((path) => pathOf(url).startsWith(path));
}

function isExternallyOpenableUrl(url: string, { isPackaged }: Build): boolean {
  const protocol = URL.parse(url)?.protocol;
  return protocol === "https:" || protocol === "mailto:" || (!isPackaged && isLoopbackUrl(url));
}

const pathOf = (url: string) => URL.parse(url)?.pathname ?? "";
