import { readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { writeTree } from "../../base/testing/write-tree.ts";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import { setUpTestPluginHost } from "../testing/test-plugin-host.ts";
import { buildRefusalDecision } from "./consent-check.ts";
import { dcpPermissionDecisionStore as store } from "./permission-decisions.ts";

const key = {
  pluginId: "shop",
  pluginVersion: "1.0.0",
  permissionType: "network",
  resource: "a.test",
};
const user = { actorType: "user" } as const;
const grant = () => store.record({ ...key, grantedBy: user });
const revoke = () => store.revoke("shop", "1.0.0", key, { actorType: "admin" });

let folder: string;
beforeEach(() => {
  folder = join(setUpTestPluginHost(createScriptedDesktop()).userData, "dcp-permissions");
});

it("keeps one decision per permission and plugin version, with the start of a grant", () => {
  const times = [grant, grant, revoke, grant].map((decide, time) => {
    vi.setSystemTime(time);
    return Date.parse(decide().grantedAt);
  });
  expect(times).toEqual([0, 0, 0, 3]);
  expect(["1.0.0", "2.0.0"].map((version) => store.isGranted("shop", version, key))).toEqual([
    true,
    false,
  ]);
  revoke();
  expect(store.list()).toMatchObject([
    { granted: false, grantedBy: user, decidedBy: { actorType: "admin" } },
  ]);
});

it("stores a run's decision only if the user has not decided in the meantime", () => {
  const refusal = buildRefusalDecision(key);
  const granted = grant();
  expect(store.recordDecisionIfUnchanged(refusal, undefined)).toBe(false);
  const revoked = revoke();
  expect(store.recordDecisionIfUnchanged(granted, granted)).toBe(false);
  expect(store.list()).toEqual([revoked]);
  expect(store.recordDecisionIfUnchanged(refusal, revoked)).toBe(true);
  expect(store.list()).toEqual([refusal]);
});

it("reads records of the old format, skips invalid ones, and renames a file that it cannot read", () => {
  const early = { ...key, grantedBy: user, grantedAt: "then", updatedAt: "then" };
  writeTree(folder, { "decisions.json": { version: 1, decisions: [{}, early] } });
  expect(store.list()).toEqual([{ ...early, granted: true, decidedBy: user }]);

  vi.setSystemTime(7);
  writeTree(folder, { "decisions.json": "{ cut" });
  expect([grant()]).toEqual(store.list());
  expect(readFileSync(join(folder, "decisions.json.unreadable-7"), "utf8")).toBe("{ cut");
});
