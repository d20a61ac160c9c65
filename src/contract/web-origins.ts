/**
 * Tells which kind of host a web address leads to, such as sign-in or documentation. The window's
 * bridge script contains this file, so it must import no libraries.
 */
import { buildSettings } from "./build-settings.ts";

const { makerDomain, makerSecondDomain, productDomain, identityProvider } = buildSettings;

export const WEB_DOMAINS: readonly string[] = [makerDomain, makerSecondDomain, productDomain];

/** The domains with the special sub-domains `auth`, `clerk` and `docs`. */
const MAIN_DOMAINS = [makerDomain, productDomain];
export const SIGN_IN_HOSTS: readonly string[] = MAIN_DOMAINS.map((domain) => `auth.${domain}`);
export const IDENTITY_HOSTS: readonly string[] = MAIN_DOMAINS.map((domain) => `clerk.${domain}`);
/** The web domains themselves, and their `www` sub-domains. */
export const MARKETING_HOSTS: readonly string[] = WEB_DOMAINS.flatMap((domain) => [
  domain,
  `www.${domain}`,
]);

/** Services whose accounts users can sign in with. Their sub-domains count too. */
export const ACCOUNT_DOMAINS: readonly string[] = [
  "accounts.google.com",
  "github.com",
  "appleid.apple.com",
  "login.microsoftonline.com",
];
const OAUTH_HOSTS = ["auth.openai.com", "chat.openai.com", "platform.openai.com"];

export const SIGN_IN_ENTRY_PATHS: readonly string[] = ["/login", "/signup", "/sign-in", "/sign-up"];

export function isSubdomainOf(host: string, domain: string): boolean {
  return host.endsWith(`.${domain}`);
}

/** Whether the path is one of `places`, or below one of them. */
export function isAtOrBelow(path: string, places: readonly string[]): boolean {
  return places.some((place) => path === place || path.startsWith(`${place}/`));
}

/** Whether the address is on our web domains or, in development builds, on this computer. */
export function isAppHostUrl(address: string, isPackaged: boolean): boolean {
  return (
    hasHost(address, (host) => isAtDomain(host, WEB_DOMAINS)) ||
    (!isPackaged && isLoopbackUrl(address))
  );
}

export function isLoopbackUrl(address: string): boolean {
  return hasHost(address, (host) => host === "127.0.0.1" || isAtDomain(host, ["localhost"]));
}

export function isMarketingUrl(address: string): boolean {
  return hasHost(address, (host) => MARKETING_HOSTS.includes(host));
}

export function isProductMarketingUrl(address: string): boolean {
  return hasHost(address, (host) => [productDomain, `www.${productDomain}`].includes(host));
}

export function isDocsUrl(address: string): boolean {
  return hasHost(address, (host) => MAIN_DOMAINS.some((domain) => host === `docs.${domain}`));
}

export function isIdentityProviderUrl(address: string): boolean {
  const { instanceDomain } = identityProvider;
  return hasHost(
    address,
    (host) => IDENTITY_HOSTS.includes(host) || isSubdomainOf(host, instanceDomain),
  );
}

export function isAllowedOAuthProviderUrl(address: string): boolean {
  return hasHost(
    address,
    (host) => OAUTH_HOSTS.includes(host) || isAtDomain(host, [...ACCOUNT_DOMAINS, "chatgpt.com"]),
  );
}

/** Accepts only `http` and `https`. An address with another scheme could start another program. */
function hasHost(address: string, isMember: (host: string) => boolean): boolean {
  const url = URL.parse(address);
  return url !== null && /^https?:$/.test(url.protocol) && isMember(url.hostname);
}

function isAtDomain(host: string, domains: readonly string[]): boolean {
  return domains.some((domain) => host === domain || isSubdomainOf(host, domain));
}
