import { expect, it, onTestFinished } from "vitest";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import { setAutoSyncEnabled } from "../preferences/auto-sync.ts";
import { setLocalDesktopSourceEnabled } from "../preferences/local-sources.ts";
import { setExternalAuthBrowserSuppressed } from "../preferences/sign-in-browser.ts";
import { setUpTestWarehouseApplication } from "../testing/test-application.ts";
import { openExternalAuthBrowser } from "./browser-gate.ts";
import { findAuthRequestContext, registerAuthRequestContext } from "./request-contexts.ts";

const SOURCE = { orgId: "org", databaseConfigId: "db" };
const register = (requestId: string, host?: string) =>
  onTestFinished(
    registerAuthRequestContext({ ...SOURCE, provider: "databricks", requestId, host }),
  );

it.each([
  { requestId: " second ", host: "one.example", found: "second" },
  { requestId: "unknown", host: "one.example", found: undefined },
  { requestId: "", host: "one.example", found: "first" },
  { requestId: undefined, host: "other.example", found: "second" },
  { requestId: undefined, host: undefined, found: "third" },
])(
  "a sign-in to $host for request $requestId belongs to request $found",
  ({ requestId, host, found }) => {
    register("first", "ONE.example");
    register("second");
    register("third", "three.example");
    expect(findAuthRequestContext("databricks", requestId, host)?.requestId).toBe(found);
    expect(findAuthRequestContext("bigquery", requestId, host)).toBeUndefined();
  },
);

const SWITCH_OFF = {
  autoSync: () => setAutoSyncEnabled(false),
  source: () => setLocalDesktopSourceEnabled({ ...SOURCE, enabled: false }),
  browser: () => setExternalAuthBrowserSuppressed(true),
};
it.each([
  { off: [], requestId: "known", reason: undefined },
  { off: ["autoSync", "source"], requestId: "known", reason: "legacy_auto_sync_paused" },
  { off: ["source", "browser"], requestId: "known", reason: "local_source_disabled" },
  { off: ["autoSync", "source"], requestId: "unknown", reason: undefined },
  { off: ["browser"], requestId: "unknown", reason: "external_browser_auth_suppressed" },
] as const)(
  "with $off switched off, the reason to refuse a sign-in for request $requestId is: $reason",
  async ({ off, requestId, reason }) => {
    const desktop = createScriptedDesktop();
    const log = setUpTestWarehouseApplication(desktop);
    register("known");
    for (const name of off) await SWITCH_OFF[name]();

    const url = "https://sign-in.example/?state=s3cret";
    const request = { url, provider: "databricks", source: "test", requestId } as const;
    expect((await openExternalAuthBrowser(request)).opened).toBe(reason === undefined);
    expect(desktop.recorded.openedUrls).toEqual(reason ? [] : [url]);
    expect(log()).toContain(reason ?? "Opening external auth browser");
    expect(log()).not.toContain("s3cret");
  },
);
