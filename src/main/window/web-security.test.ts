import { describe, expect, it, onTestFinished, vi } from "vitest";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import { installWebSecurityPolicy, rewritePolicyHeaders } from "./web-security.ts";

const EXTRA =
  "http://localhost:* http://127.0.0.1:* https://*.objects.example https://storage.example https://*.storage.example https://inspection.example https://telemetry.identity.example";

describe("the policies that the product's servers send", () => {
  it.each([
    {
      change: "gains our sources where it lists some",
      policy: "connect-src 'self' http://127.0.0.1:*;script-src  'self'",
      becomes: `connect-src 'self' http://127.0.0.1:* ${EXTRA.replace("http://127.0.0.1:* ", "")}; script-src 'self' 'unsafe-eval'`,
    },
    {
      change: "keeps the sources that default-src allowed",
      policy: "default-src 'self' https://cdn.test",
      becomes: `default-src 'self' https://cdn.test; connect-src 'self' https://cdn.test ${EXTRA}; script-src 'self' https://cdn.test 'unsafe-eval'`,
    },
    {
      change: "allows only our sources where default-src allowed nothing",
      policy: "default-src 'none'",
      becomes: `default-src 'none'; connect-src ${EXTRA}; script-src 'unsafe-eval'`,
    },
    {
      change: "stays as it is if it restricts no sources",
      policy: "frame-ancestors 'self'",
      becomes: "frame-ancestors 'self'",
    },
    {
      change: "is changed on its own if the header has several",
      policy: "Script-Src 'self', default-src 'self'; script-src; connect-src *; script-src a.test",
      becomes: `script-src 'self' 'unsafe-eval', default-src 'self'; script-src 'unsafe-eval'; connect-src * ${EXTRA}; script-src a.test`,
    },
  ])("a server's policy $change", ({ policy, becomes }) => {
    const headers = {
      "content-security-POLICY": [policy],
      "Content-Security-Policy-Report-Only": ["default-src 'none'"],
      "x-other": ["1", "2"],
    };
    expect(rewritePolicyHeaders(headers, true)).toEqual({
      "content-security-POLICY": [becomes],
      "x-other": ["1", "2"],
    });
  });

  it("gives a page without a policy our own one", () => {
    const policyOf = (isPackaged: boolean) =>
      rewritePolicyHeaders({}, isPackaged)["Content-Security-Policy"]?.[0] ?? "";
    expect(policyOf(true)).toMatch(/^default-src 'self'; script-src 'self' https:.*'unsafe-eval';/);
    expect(policyOf(true)).not.toContain("unsafe-inline' 'wasm");
    expect(policyOf(false)).toContain("ws://localhost:*");
  });
});

it("grants four browser permissions, and logs thousands of denied requests in two lines", () => {
  using desktop = createScriptedDesktop({ isPackaged: true });
  const { webSession } = desktop;
  installWebSecurityPolicy(webSession, true);
  expect(webSession.granted.toSorted()).toEqual([
    "clipboard-read",
    "clipboard-sanitized-write",
    "fullscreen",
    "notifications",
  ]);
  expect(webSession.loopbackPages.some((pattern) => pattern.includes("localhost"))).toBe(false);
  const warn = vi.spyOn(console, "warn");
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  for (let times = 0; times < 5_000; times += 1) {
    webSession.deny("geolocation", "https://app.kelto.example/map?ticket=s3cret");
  }
  vi.advanceTimersByTime(60_000);
  const url = expect.objectContaining({ pathname: "/map", searchKeys: ["ticket"] }) as object;
  expect(warn.mock.calls).toEqual(
    [1, 4_999].map((count) => [
      "[security] denied permission request",
      { permission: "geolocation", url, count },
    ]),
  );
});
