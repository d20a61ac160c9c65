/**
 * Decides which pages get the page API, and may request an RPC port. The window's bridge script and
 * the main process both use this rule. Some channels also check their sender by another rule,
 * `isTrustedSender`.
 */
import {
  IDENTITY_HOSTS,
  isAtOrBelow,
  isSubdomainOf,
  MARKETING_HOSTS,
  SIGN_IN_ENTRY_PATHS,
  SIGN_IN_HOSTS,
  WEB_DOMAINS,
} from "../web-origins.ts";

const LOCAL_HOSTS = ["localhost", "127.0.0.1", "[::1]", "::1"];
const DESKTOP_PATHS = ["/desktop", "/desktop-auth", "/redirect"];

export function shouldExposeDesktopApi(address: string): boolean {
  const url = URL.parse(address);
  if (url === null) return false;
  const { protocol, hostname: host, pathname: path } = url;
  if (LOCAL_HOSTS.includes(host) || isSubdomainOf(host, "localhost")) {
    return protocol === "http:" || protocol === "https:";
  }
  if (protocol !== "https:" || IDENTITY_HOSTS.includes(host)) return false;
  if (SIGN_IN_HOSTS.includes(host)) return isAtOrBelow(path, DESKTOP_PATHS);
  if (isAtOrBelow(path, SIGN_IN_ENTRY_PATHS)) return false;
  if (MARKETING_HOSTS.includes(host)) return isAtOrBelow(path, DESKTOP_PATHS);
  return WEB_DOMAINS.some((domain) => isSubdomainOf(host, domain));
}
