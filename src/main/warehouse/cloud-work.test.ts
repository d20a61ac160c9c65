import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../../platform/testing/scripted-desktop.ts";
import type { ScriptedPage } from "../../platform/testing/scripted-page.ts";
import { isPiHarnessEnabled } from "../../shared/harness-flag.ts";
import { DatabricksTokenStore } from "../../warehouse/sign-in/databricks.ts";
import { createTestShell } from "../testing/scripted-shell.ts";
import { registerCloudWorkChannels } from "./cloud-work-channels.ts";
import { setUpCloudWork } from "./cloud-work.ts";
import { registerPreferenceChannels } from "./preference-channels.ts";

let desktop: ScriptedDesktop;
let page: ScriptedPage;
let stranger: ScriptedPage;
beforeEach(async () => {
  desktop = createScriptedDesktop();
  onTestFinished(() => desktop[Symbol.dispose]());
  const shell = createTestShell(desktop);
  setUpCloudWork(shell, undefined);
  registerCloudWorkChannels(shell);
  page = await desktop.openPage("https://kelto.example/");
  shell.mainWindow = desktop.windows.all[0];
  stranger = await desktop.openPage("https://other.example/?ticket=s3cret");
});
const ask = (channel: string, ...payload: unknown[]) =>
  page.bridge.invoke(`desktop:${channel}`, ...payload);

it("tells every window about each changed preference, in order", async () => {
  registerPreferenceChannels(desktop);
  const source = { orgId: "org", databaseConfigId: "db", enabled: false };
  await ask("auto-sync-pref-set", { autoSyncEnabled: false });
  await ask("local-desktop-source-state-set", source);
  await ask("external-auth-browser-pref-set", { suppressed: true });
  await expect
    .poll(() => stranger.received.map(({ channel, values }) => [channel, ...values]))
    .toMatchObject([
      ["desktop:auto-sync-enabled-changed", { autoSyncEnabled: false }],
      ["desktop:local-desktop-source-state-changed", { sources: [], legacyAutoSyncPaused: true }],
      ["desktop:local-desktop-source-state-changed", { sources: [source] }],
      ["desktop:external-auth-browser-suppressed-changed", { suppressed: true }],
    ]);

  await ask("local-desktop-source-state-migration-dismiss");
  expect(await ask("auto-sync-pref-get")).toEqual({ autoSyncEnabled: true });
  expect(await ask("external-auth-browser-pref-get")).toEqual({ suppressed: true });
  expect(await ask("local-desktop-source-state-get")).toMatchObject({
    legacyAutoSyncPaused: false,
    legacyAutoSyncMigrationDismissed: true,
  });
});

it("lets only the product's page decide whether agents run on Pi", async () => {
  using warn = vi.spyOn(console, "warn");
  page.bridge.send("desktop:update-pi-harness-flag", { enabled: true });
  await expect.poll(isPiHarnessEnabled).toBe(true);
  stranger.bridge.send("desktop:update-pi-harness-flag", { enabled: false });
  await expect.poll(() => JSON.stringify(warn.mock.calls)).toContain("from untrusted sender");
  expect(JSON.stringify(warn.mock.calls)).not.toContain("s3cret");
  expect(isPiHarnessEnabled()).toBe(true);
});

it("signs out of a warehouse, even if the user was not signed in", async () => {
  const host = "dbc-1.cloud.databricks.com";
  await DatabricksTokenStore.persist(host, { accessToken: "token" });
  expect(await ask("databricks-sign-out", { host })).toEqual({ ok: true });
  expect(await DatabricksTokenStore.read(host)).toBeNull();
  expect(await ask("bigquery-sign-out")).toEqual({ ok: true });
});
