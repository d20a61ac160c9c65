import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { startIntake, type Intake } from "../testing/intake.ts";

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(globalThis, "fetch");
});
afterEach(async () => {
  // Most events are sent in the background. If one failed after its test, the warning would appear
  // in the next test.
  await Promise.allSettled(vi.mocked(fetch).mock.results.map(({ value }) => value));
  await setImmediate();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** Loads the module again, as a new process does. */
async function launch(settings: { analyticsCaptureUrl?: string; version?: string }) {
  vi.resetModules();
  vi.stubGlobal("KELTO_BUILD_SETTINGS", { analyticsWriteKey: "phc_key", ...settings });
  return import("./analytics.ts");
}
const start = () => ({ appVersion: "1.2.3", platform: "linux", userDataPath: folder });
const captureUrl = (intake: Intake) => `${intake.origin}/capture/`;
const eventsAt = (intake: Intake) => intake.requests.map(({ body }) => JSON.parse(body));

it("reports an installation's first start once, and every start with the same id", async () => {
  await using intake = await startIntake(500);
  const settings = { analyticsCaptureUrl: captureUrl(intake) };
  const first = await (await launch(settings)).initDesktopAnalytics(start());
  await expect.poll(() => intake.requests).toHaveLength(2);
  const second = await launch(settings);
  expect(await second.initDesktopAnalytics(start())).toEqual(first);
  await second.captureDesktopEvent("clicked", { on: "it" });

  const properties = { app_version: "1.2.3", platform: "linux" };
  const common = { api_key: "phc_key", distinct_id: first.distinctId };
  await expect.poll(() => intake.requests).toHaveLength(4);
  expect(eventsAt(intake)).toEqual(
    expect.arrayContaining([
      { ...common, event: "desktop_first_launch", properties },
      { ...common, event: "desktop_app_opened", properties },
      { ...common, event: "desktop_app_opened", properties },
      { ...common, event: "clicked", properties: { on: "it" } },
    ]),
  );
  expect(intake.requests[0]).toMatchObject({
    method: "POST",
    path: "/capture/",
    headers: { "content-type": "application/json" },
  });
  expect(readFileSync(join(folder, "analytics.json"), "utf8")).toBe(
    `{\n  "distinctId": "${first.distinctId}",\n  "firstSeenAt": "${first.firstSeenAt}"\n}\n`,
  );
});

it("replaces a damaged identity with a new one", async () => {
  const file = join(folder, "analytics.json");
  writeFileSync(file, '{"distinctId": "old", "firstSeenAt": 5}');
  const { initDesktopAnalytics } = await launch({ analyticsCaptureUrl: "http://127.0.0.1:1/" });
  const { distinctId } = await initDesktopAnalytics(start());
  expect(distinctId).toMatch(/^[0-9a-f-]{36}$/);
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject({ distinctId });
});

it("uses an identity for this run only, with a warning, if none can be stored", async () => {
  await using intake = await startIntake();
  const analytics = await launch({ analyticsCaptureUrl: captureUrl(intake) });
  const userDataPath = join(folder, "file", "below");
  writeFileSync(join(folder, "file"), "");
  await expect(analytics.initDesktopAnalytics({ ...start(), userDataPath })).rejects.toThrow(
    "ENOTDIR",
  );
  const { distinctId } = analytics.getDesktopAnalyticsState();
  expect(await analytics.captureGetStartedClicked()).toEqual({ success: true });
  expect(eventsAt(intake)).toMatchObject([
    { event: "desktop_get_started_clicked", distinct_id: distinctId, properties: {} },
  ]);
  await expect
    .poll(() => console.warn)
    .toHaveBeenCalledExactlyOnceWith(
      "[desktop-analytics] failed to persist fallback analytics state",
      expect.any(Error),
    );
});

it("tells the page when a click on 'Get started' could not be reported", async () => {
  const { captureGetStartedClicked } = await launch({ analyticsCaptureUrl: "http://127.0.0.1:1/" });
  expect(await captureGetStartedClicked()).toEqual({ success: false });
});

it("sends nothing without a write key, and warns once", async () => {
  const { captureDesktopEvent } = await launch({ analyticsWriteKey: "" } as object);
  await captureDesktopEvent("one", {});
  await captureDesktopEvent("two", {});
  expect(console.warn).toHaveBeenCalledOnce();
});

it.each([
  [
    "halvex://auth-callback?action=sign-in&ticket=secret",
    { callback_action: "sign-in", path: "/" },
  ],
  [
    "halvex://auth-callback/x?action=billing-return&mode=resume",
    { callback_action: "billing-return", callback_mode: "resume", path: "/x" },
  ],
  ["halvex://auth-callback?action=sign-up", undefined],
  ["halvex://home?action=sign-in", undefined],
  ["no link", undefined],
])("for the link %s, reports only %o", async (link, reported) => {
  const { captureAuthCallbackConsumed } = await launch({ version: "1.2.3-beta.4+build" });
  const fetch = vi.mocked(globalThis.fetch).mockResolvedValue(new Response());
  captureAuthCallbackConsumed(link);
  const sent = fetch.mock.calls.map(
    ([, request]) => JSON.parse(request?.body as string).properties,
  );
  const common = {
    callback_mode: null,
    desktop_version: "1.2.3-beta.4",
    has_desktop_auth_callback_v1: true,
    host: "auth-callback",
  };
  expect(sent).toEqual(reported === undefined ? [] : [{ ...common, ...reported }]);
});

it("leaves out a version such as 'dev', which has no number", async () => {
  const { captureAuthCallbackConsumed } = await launch({ version: "dev" });
  const fetch = vi.mocked(globalThis.fetch).mockResolvedValue(new Response());
  captureAuthCallbackConsumed("halvex://auth-callback?action=sign-out");
  expect(fetch.mock.calls[0]?.[1]?.body).not.toContain("desktop_version");
});
