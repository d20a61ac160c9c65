/**
 * Limits what the product's pages may do in the window. Adds the few sources that the desktop needs
 * to the content security policies of the product's servers, and grants exactly four browser
 * permissions.
 */
import { buildSettings } from "../../contract/build-settings.ts";
import { ACCOUNT_DOMAINS, WEB_DOMAINS } from "../../contract/web-origins.ts";
import type { HeaderValues, WebSession } from "../../platform/desktop.ts";
import { summarizeUrlForLog } from "../instrumentation/auth-summaries.ts";
import { logOncePerSecond } from "../instrumentation/limited-log.ts";

const { productDomain, identityProvider, pageHosts } = buildSettings;

const EXTRA_CONNECT_SOURCES = [
  "http://localhost:*",
  "http://127.0.0.1:*",
  `https://*.${pageHosts.objectStoreDomain}`,
  `https://${pageHosts.storage}`,
  `https://*.${pageHosts.storage}`,
  `https://${pageHosts.uiInspection}`,
  `https://${identityProvider.telemetryHost}`,
];
const GRANTED_PERMISSIONS = [
  "clipboard-sanitized-write",
  "clipboard-read",
  "fullscreen",
  "notifications",
];
/** These patterns match the web domains themselves and all their sub-domains. */
const PRODUCT_PAGES = WEB_DOMAINS.map((domain) => `https://*.${domain}/*`);
const DEVELOPER_PAGES = ["http://localhost:*/*", "http://127.0.0.1:*/*"];

export function installWebSecurityPolicy(session: WebSession, isPackaged: boolean): void {
  const pages = isPackaged ? PRODUCT_PAGES : [...PRODUCT_PAGES, ...DEVELOPER_PAGES];
  session.rewriteResponseHeaders(pages, (headers) => rewritePolicyHeaders(headers, isPackaged));
  // Without this, the page could not reach the local agent server.
  session.allowLoopbackRequests(isPackaged ? pages : [...pages, "http://*.localhost:*/*"]);
  const logDenied = logOncePerSecond(([permission, url]: readonly [string, string], count) => {
    const page = summarizeUrlForLog(url);
    console.warn("[security] denied permission request", { permission, url: page, count });
  });
  session.setPermissions(GRANTED_PERMISSIONS, (permission, url) => logDenied([permission, url]));
}

export function rewritePolicyHeaders(headers: HeaderValues, isPackaged: boolean): HeaderValues {
  const isNamed = (name: string) => (header: string) => header.toLowerCase() === name;
  const isPolicy = isNamed("content-security-policy");
  const isReportOnly = isNamed("content-security-policy-report-only");
  const rewritten = Object.entries(headers)
    .filter(([name]) => !isReportOnly(name))
    .map(([name, values]) => [name, isPolicy(name) ? values.map(widenPolicies) : values]);
  if (!Object.keys(headers).some(isPolicy)) {
    rewritten.push(["Content-Security-Policy", [widenPolicies(defaultPolicy(isPackaged))]]);
  }
  return Object.fromEntries(rewritten) as HeaderValues;
}

/** One header can contain several policies, and the browser enforces each. */
function widenPolicies(header: string): string {
  return header.split(",").map(widenPolicy).join(", ");
}

function widenPolicy(policy: string): string {
  const directives = policy
    .split(";")
    .map((directive) => directive.trim())
    .filter((directive) => directive !== "");
  addSources(directives, "connect-src", EXTRA_CONNECT_SOURCES);
  addSources(directives, "script-src", ["'unsafe-eval'"]);
  return directives.join("; ");
}

function addSources(directives: string[], name: string, added: readonly string[]): void {
  const find = (wanted: string) =>
    directives.findIndex((directive) => directive.split(/\s/, 1)[0]?.toLowerCase() === wanted);
  const sourcesAt = (index: number) => directives[index]?.split(/\s+/).slice(1) ?? [];
  const at = find(name); // browsers ignore a directive that is repeated
  if (at >= 0) {
    const sources = new Set([...sourcesAt(at), ...added]);
    directives[at] = [name, ...sources].join(" ");
    return;
  }
  // If the directive is missing, `default-src` applies. If that is missing too, all sources are
  // allowed, and there is nothing to add.
  const fallback = find("default-src");
  if (fallback < 0) return;
  const allowed = sourcesAt(fallback).filter((source) => source.toLowerCase() !== "'none'");
  directives.push([name, ...new Set([...allowed, ...added])].join(" "));
}

/** The content security policy for pages that come without one. */
function defaultPolicy(isPackaged: boolean): string {
  const inDevelopment = (...sources: string[]) => (isPackaged ? [] : sources);
  const identityInstances = `https://*.${identityProvider.instanceDomain}`;
  const identityHost = `https://clerk.${productDomain}`;
  const botChallenge = `https://${pageHosts.botChallenge}`;
  const productHosts = WEB_DOMAINS.map((domain) => `https://*.${domain}`);
  const analyticsAssets = `https://${pageHosts.analyticsAssets}`;
  const directives = {
    "default-src": ["'self'"],
    "script-src": [
      "'self'",
      ...inDevelopment(
        "'unsafe-inline'",
        "'wasm-unsafe-eval'",
        "blob:",
        `https://${pageHosts.scriptCdn}`,
      ),
      `https://${identityProvider.scriptHost}`,
      identityInstances,
      identityHost,
      botChallenge,
      ...inDevelopment(analyticsAssets),
    ],
    "style-src": ["'self'", "'unsafe-inline'"],
    "img-src": ["'self'", "data:", "https:"],
    "font-src": ["'self'", "data:"],
    "connect-src": [
      "'self'",
      ...inDevelopment("data:", "extension-file:"),
      ...EXTRA_CONNECT_SOURCES,
      ...inDevelopment("ws://localhost:*", "ws://127.0.0.1:*"),
      ...productHosts,
      identityInstances,
      ...inDevelopment(`https://${pageHosts.analyticsIntake}`, analyticsAssets),
    ],
    "worker-src": ["'self'", "blob:"],
    "frame-src": [
      "'self'",
      ...productHosts,
      identityInstances,
      botChallenge,
      ...ACCOUNT_DOMAINS.flatMap((domain) => [`https://${domain}`, `https://*.${domain}`]),
    ],
    "object-src": ["'none'"],
    "base-uri": ["'self'"],
    "form-action": ["'self'", identityHost, identityInstances],
  };
  return Object.entries(directives)
    .map(([name, sources]) => [name, ...sources].join(" "))
    .join("; ");
}
