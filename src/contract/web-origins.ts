/** The hosts that the product is served from. The window bridge reads this too: no libraries here. */
import { buildSettings } from "./build-settings.ts";

const { makerDomain, makerSecondDomain, productDomain } = buildSettings;

export const WEB_DOMAINS: readonly string[] = [makerDomain, makerSecondDomain, productDomain];

/** Only these two domains have special sub-domains. */
const MAIN_DOMAINS = [makerDomain, productDomain];
export const SIGN_IN_HOSTS: readonly string[] = MAIN_DOMAINS.map((domain) => `auth.${domain}`);
export const IDENTITY_HOSTS: readonly string[] = MAIN_DOMAINS.map((domain) => `clerk.${domain}`);
/** The domains themselves and their `www` sub-domains. */
export const MARKETING_HOSTS: readonly string[] = WEB_DOMAINS.flatMap((domain) => [
  domain,
  `www.${domain}`,
]);

export const SIGN_IN_ENTRY_PATHS: readonly string[] = ["/login", "/signup", "/sign-in", "/sign-up"];

export function isSubdomainOf(host: string, domain: string): boolean {
  return host.endsWith(`.${domain}`);
}

/** Is the path one of these, or below one of them? */
export function isAtOrBelow(path: string, places: readonly string[]): boolean {
  return places.some((place) => path === place || path.startsWith(`${place}/`));
}
