import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import {
  consumeUpdateInstallMarker,
  createInstallMarker,
  decideUpdateLaunchGuard,
  readUpdateInstallMarkerSync,
} from "./install-marker.ts";

const marker = {
  version: "2.0",
  fromVersion: "1.0",
  quitAt: 1_000_000,
  installPlan: null,
  installTrigger: "immediate",
  expectationPresented: true,
} as const;

describe("the launch guard, while 1.0 updates to 2.0", () => {
  it.each([
    { running: "2.0", sinceQuitMs: 1_000, action: "continue" },
    { running: "1.0", sinceQuitMs: 299_999, action: "exit-pending" },
    { running: "1.0", sinceQuitMs: 300_000, action: "recover" },
    { running: "1.0", sinceQuitMs: -1, action: "recover" },
    { running: "1.5", sinceQuitMs: 1_000, action: "recover" },
  ])(
    "for version $running, $sinceQuitMs ms after the quit, the launch guard returns $action",
    ({ running, sinceQuitMs, action }) => {
      const now = marker.quitAt + sinceQuitMs;
      expect(decideUpdateLaunchGuard({ marker, currentVersion: running, now }).action).toBe(action);
    },
  );
});

describe("the launch after an installation", () => {
  let userDataPath: string;
  let file: string;
  beforeEach(() => {
    userDataPath = temporaryFolder();
    file = join(userDataPath, "desktop-update-install.json");
  });
  const consume = (currentVersion: string) =>
    consumeUpdateInstallMarker({ userDataPath, currentVersion, now: marker.quitAt + 5_000 });

  it("reports only once that the new version is running", async () => {
    writeFileSync(file, JSON.stringify(marker));
    expect(await consume("2.0")).toEqual({
      phase: "relaunched",
      version: "2.0",
      source: null,
      current_version: "2.0",
      duration_ms: 5_000,
      install_plan: null,
      install_trigger: "immediate",
      retry_action: null,
      installed_version_matched: true,
      windowless_expected: true,
    });
    await expect.poll(() => existsSync(file)).toBe(false);
    expect(await consume("2.0")).toBeNull();
  });

  it.each([
    { running: "the marker's writer", isOnlyInstance: false, ageMs: 0, action: "exit-pending" },
    { running: "a later launch", isOnlyInstance: false, ageMs: 60_000, action: "recover" },
    { running: "no other process", isOnlyInstance: true, ageMs: 0, action: "recover" },
  ])(
    "the launch guard returns $action while $running is running",
    ({ isOnlyInstance, ageMs, action }) => {
      using desktop = createScriptedDesktop({ version: "1.0", isOnlyInstance });
      const { userData } = desktop.app.folders;
      const fresh = { ...marker, quitAt: Date.now() - ageMs };
      writeFileSync(join(userData, "desktop-update-install.json"), JSON.stringify(fresh));
      expect(createInstallMarker(desktop.app).decideLaunch().action).toBe(action);
    },
  );

  it("reports at each start that the update was not installed", async () => {
    writeFileSync(file, JSON.stringify(marker));
    expect(await consume("1.0")).toMatchObject({ phase: "relaunch_mismatch" });
    expect(await consume("1.0")).toMatchObject({ installed_version_matched: false });
  });

  it.each(["", "{", JSON.stringify({ ...marker, quitAt: "now" })])(
    "ignores an invalid marker at the launch, and deletes it afterwards: %s",
    async (text) => {
      writeFileSync(file, text);
      expect(readUpdateInstallMarkerSync(userDataPath)).toBeNull();
      expect(existsSync(file)).toBe(true);
      expect(await consume("1.0")).toBeNull();
      await expect.poll(() => existsSync(file)).toBe(false);
    },
  );
});
