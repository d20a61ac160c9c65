/** Which addresses the window shows, which open in the user's own browser, and which are refused. */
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
/** Pages that only lead through a sign-in: they are not shown again at the next launch. */
const PASSING_PATHS = [...SIGN_IN_ENTRY_PATHS, "/redirect", "/desktop-auth", "/onboarding"];

/** During a sign-in that the window began, its pages stay there instead of opening outside. */
export function decideNavigation(
  url: string,
  { isPackaged, isSigningIn }: Build & { readonly isSigningIn: boolean },
): NavigationDecision {
  return isSigningIn && isSignInEntryUrl(url, { isPackaged })
    ? "in-window"
    : classifyNavigationTarget(url, { isPackaged });
}

/** The first rule that matches holds. */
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

/** Those of the window where people sign in. */
export function isSignInPage(url: string, { isPackaged }: Build): boolean {
  return isAppHostUrl(url, isPackaged) && isAtOrBelow(pathOf(url), SIGN_IN_PAGES);
}

export function isWaitlistUrl(url: string, { isPackaged }: Build): boolean {
  return isPackaged && isMarketingUrl(url) && isAtOrBelow(pathOf(url), ["/waitlist"]);
}

/** The product's marketing pages make no sense in the window: it shows this page instead. */
export function marketingSiteRedirect(
  url: string,
  { isPackaged, entryUrl }: Pick<ShellSettings, "isPackaged" | "entryUrl">,
): string | undefined {
  const isMarketing = isPackaged && isProductMarketingUrl(url);
  return isMarketing && !isAtOrBelow(pathOf(url), ["/desktop"]) ? entryUrl : undefined;
}

/** May the next launch start with this page? Paths are compared by their letters, not by whole steps. */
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
