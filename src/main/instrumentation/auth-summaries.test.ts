import { describe, expect, it } from "vitest";
import {
  classifyNetworkError,
  parseDesktopAuthLogLine,
  summarizeAuthCookies,
  summarizeAuthRequest,
  summarizeUrlForLog,
} from "./auth-summaries.ts";

const SECRET = "s3cret";

describe("summaries for the log", () => {
  it("lists the parameters of an address without their values", () => {
    const postAuth = encodeURIComponent(`/reports?ticket=${SECRET}&a=1`);
    const summary = summarizeUrlForLog(
      `https://app.kelto.example/desktop-auth?ticket=${SECRET}&post_auth_path=${postAuth}#${SECRET}`,
    );
    expect(summary).toEqual({
      protocol: "https:",
      hostname: "app.kelto.example",
      pathname: "/desktop-auth",
      searchKeys: ["post_auth_path", "ticket"],
      hasTicket: true,
      hasPostAuthPath: true,
      postAuthPathname: "/reports",
      postAuthSearchKeys: ["a", "ticket"],
    });
    expect(summarizeUrlForLog("no address")).toEqual({ parseError: true });
    expect(summarizeUrlForLog("https://a.example/?postAuthPath=http://[")).toEqual({
      parseError: true,
    });
  });

  it("lists the sign-in cookies without their values", () => {
    const now = 1_000_000;
    const summary = summarizeAuthCookies(
      [
        { name: "halvex_hint", value: `${SECRET}:${SECRET}::1`, expirationDate: 1000.5 },
        { name: "halvex_hint", value: SECRET, session: true },
        { name: "__session_ab", value: SECRET, httpOnly: true, domain: ".kelto.example" },
        { name: "__clerk_refresh_x", value: SECRET, expirationDate: 1060 },
        { name: "theme", value: "dark" },
      ],
      now,
    );
    expect(summary).toMatchObject({
      count: 4,
      hasClerkSession: true,
      hasClerkClient: false,
      hasClerkRefresh: true,
      hasHalvexHint: true,
      hasHalvexOrg: false,
    });
    const [full, short, session, refresh] = summary.cookies;
    expect(full).toMatchObject({ expiresInSec: 0, expired: true, hintHasZeroShard: true });
    expect(full).toHaveProperty("hintUserHash", expect.stringMatching(/^[0-9a-f]{16}$/));
    expect(full).not.toHaveProperty("hintOrgHash");
    expect(short).not.toHaveProperty("hintUserHash");
    expect(session).toMatchObject({ kind: "clerk-session", httpOnly: true, expired: null });
    expect(refresh).toMatchObject({ kind: "clerk-refresh", expiresInSec: 60, expired: false });
    expect(JSON.stringify(summary)).not.toContain(SECRET);
  });

  it("keeps only four headers of a request", () => {
    const headers = { Accept: "Text/HTML,*/*", "Sec-Fetch-Mode": "navigate", Cookie: SECRET };
    const request = { url: "https://a.example/", method: "GET", resourceType: "mainFrame" };
    const summary = summarizeAuthRequest({ ...request, headers });
    expect(summary).toMatchObject({
      acceptsHtml: true,
      secFetchMode: "navigate",
      secFetchSite: null,
    });
    expect(JSON.stringify(summary)).not.toContain(SECRET);
  });

  it.each([
    { error: new DOMException("timeout", "AbortError"), category: "aborted" },
    { error: new Error("The request timed out"), category: "timeout" },
    { error: new TypeError("Failed to fetch"), category: "network" },
    { error: { message: "connect ECONNREFUSED" }, category: "network" },
    { error: new Error("HTTP 401"), category: "auth" },
    { error: null, category: "unknown" },
  ])("puts the error $error into the category $category", ({ error, category }) => {
    expect(classifyNetworkError(error).category).toBe(category);
  });

  it.each([
    { line: '[desktop-auth] {"message":"ready","isLoaded":true}', isLoaded: true },
    { line: "[desktop-auth-callback] [object Object]", objectInterpolation: true },
    { line: "[desktop-auth] signed out", message: "signed out" },
    { line: "[desktop-auth] {half", parseError: true, message: "{half" },
  ])("parses the page's log line $line", ({ line, ...record }) => {
    expect(parseDesktopAuthLogLine(line)).toMatchObject(record);
  });

  it("ignores log lines that are not about signing in", () => {
    expect(parseDesktopAuthLogLine("now [desktop-auth] {}")).toBeUndefined();
  });
});
