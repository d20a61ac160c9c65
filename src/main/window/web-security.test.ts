import { describe, expect, it, onTestFinished, vi } from "vitest";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import { installWebSecurityPolicy, rewritePolicyHeaders } from "./web-security.ts";

const EXTRA =
  "http://localhost:* http://127.0.0.1:* https://*.objects.example https://storage.example https://*.storage.example https://inspection.example https://telemetry.identity.example";

describe("the policies that the product's servers send", () => {
  it.each([
    {
      change: "gain sources where they name some",
      policy: "connect-src 'self' http://127.0.0.1:*;script-src  'self'",
      becomes: `connect-src 'self' http://127.0.0.1:* ${EXTRA.replace("http://127.0.0.1:* ", "")}; script-src 'self' 'unsafe-eval'`,
    },
    {
      change: "keep what the default allowed",
      policy: "default-src 'self' https://cdn.test",
      becomes: `default-src 'self' https://cdn.test; connect-src 'self' https://cdn.test ${EXTRA}; script-src 'self' https://cdn.test 'unsafe-eval'`,
    },
    {
      change: "allow only the new sources where the default allowed nothing",
      policy: "default-src 'none'",
      becomes: `default-src 'none'; connect-src ${EXTRA}; script-src 'unsafe-eval'`,
    },
    {
      change: "stay as they are where nothing was restricted",
      policy: "frame-ancestors 'self'",
      becomes: "frame-ancestors 'self'",
    },
    {
      change: "are widened one by one",
      policy: "Script-Src 'self', default-src 'self'; script-src; connect-src *; script-src a.test",
      becomes: `script-src 'self' 'unsafe-eval', default-src 'self'; script-src 'unsafe-eval'; connect-src * ${EXTRA}; script-src a.test`,
    },
  ])("$change", ({ policy, becomes }) => {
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

  it("are replaced by one of our own when there is none", () => {
    const policyOf = (isPackaged: boolean) =>
      rewritePolicyHeaders({}, isPackaged)["Content-Security-Policy"]?.[0] ?? "";
    expect(policyOf(true)).toMatch(/^default-src 'self'; script-src 'self' https:.*'unsafe-eval';/);
    expect(policyOf(true)).not.toContain("unsafe-inline' 'wasm");
    expect(policyOf(false)).toContain("ws://localhost:*");
  });
});

it("grants four permissions and tells of every other one", () => {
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
