import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { beforeEach, expect, it, onTestFinished } from "vitest";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import { userDataPath } from "../application.ts";
import { setUpTestWarehouseApplication } from "../testing/test-application.ts";
import { isAutoSyncEnabled, onAutoSyncEnabledChange, setAutoSyncEnabled } from "./auto-sync.ts";
import {
  dismissLegacyAutoSyncMigration,
  getLocalDesktopSourceState,
  isLocalDesktopSourceEnabled,
  setLocalDesktopSourceEnabled,
} from "./local-sources.ts";

const AUTO_SYNC = "auto-sync-pref.json";
const SOURCES = "local-desktop-source-state.json";

let log: () => string;
beforeEach(() => {
  log = setUpTestWarehouseApplication(createScriptedDesktop());
  mkdirSync(userDataPath(), { recursive: true });
});
const source = (databaseConfigId: string, enabled: boolean, orgId = "org") => ({
  orgId,
  databaseConfigId,
  enabled,
  updatedAt: "2026-01-05T10:00:00.000Z",
});

it.each([
  { stored: '{"autoSyncEnabled":false}', enabled: false, warns: false },
  { stored: '{"autoSyncEnabled":"false"}', enabled: true, warns: false },
  { stored: "null", enabled: true, warns: false },
  { stored: '{"autoSyncEna', enabled: true, warns: true },
])("auto-sync is enabled if the file contains $stored: $enabled", ({ stored, enabled, warns }) => {
  writeFileSync(userDataPath(AUTO_SYNC), stored);
  expect(isAutoSyncEnabled()).toBe(enabled);
  expect(log().includes("[auto-sync-pref] Failed to read preference")).toBe(warns);
});

it("reads the first of two entries for a source, and keeps the last when it saves", async () => {
  const sources = [source("a", false), source("b", true, ""), source("c", true), source("a", true)];
  writeFileSync(userDataPath(SOURCES), JSON.stringify({ sources }));
  expect(isLocalDesktopSourceEnabled("org", "a")).toBe(false);
  expect(isLocalDesktopSourceEnabled("another", "a")).toBe(true);

  await setLocalDesktopSourceEnabled(source("d", false));
  await setLocalDesktopSourceEnabled(source("c", false));
  expect(getLocalDesktopSourceState().sources).toMatchObject([
    { databaseConfigId: "a", enabled: true },
    { databaseConfigId: "c", enabled: false },
    { databaseConfigId: "d", enabled: false },
  ]);
});

it("keeps all changes that are made at the same time", async () => {
  await setAutoSyncEnabled(false);
  expect(getLocalDesktopSourceState().legacyAutoSyncPaused).toBe(true);
  await Promise.all([
    dismissLegacyAutoSyncMigration(),
    ...["a", "b", "c"].map((id) => setLocalDesktopSourceEnabled(source(id, false))),
  ]);
  expect(JSON.parse(readFileSync(userDataPath(SOURCES), "utf8"))).toMatchObject({
    sources: { length: 3 },
    legacyAutoSyncMigrationDismissed: true,
  });
  expect(readFileSync(userDataPath(AUTO_SYNC), "utf8")).toBe('{\n  "autoSyncEnabled": true\n}');

  await setAutoSyncEnabled(false);
  expect(getLocalDesktopSourceState().legacyAutoSyncPaused).toBe(false);
});

it("changes no setting and calls no listener if the file cannot be written", async () => {
  const heard: boolean[] = [];
  onTestFinished(onAutoSyncEnabledChange((enabled) => heard.push(enabled)));
  mkdirSync(userDataPath(AUTO_SYNC));
  await expect(setAutoSyncEnabled(false)).rejects.toThrow("EISDIR");
  expect([isAutoSyncEnabled(), heard]).toEqual([true, []]);

  setUpTestWarehouseApplication(createScriptedDesktop());
  await setAutoSyncEnabled(false);
  expect(heard).toEqual([false]);
});
