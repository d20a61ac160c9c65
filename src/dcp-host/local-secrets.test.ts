import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../platform/testing/scripted-desktop.ts";
import {
  getDcpLocalSecretNamesForPlugin,
  hasDcpLocalSecret,
  isDcpSecretHostApproved,
  listDcpLocalSecrets,
  removeDcpLocalSecret,
  resolveDcpLocalSecretValue,
  setDcpSecretHostApproval,
  upsertDcpLocalSecret,
} from "./local-secrets.ts";
import { setUpTestPluginHost, type TestPluginHost } from "./testing/test-plugin-host.ts";

let desktop: ScriptedDesktop;
let host: TestPluginHost;
let folder: string;
beforeEach(() => {
  desktop = createScriptedDesktop();
  host = setUpTestPluginHost(desktop);
  folder = join(host.userData, "dcp-local-secrets");
  vi.setSystemTime(1_800_000_000_000);
});

const store = (value: string, changes: object = {}) =>
  upsertDcpLocalSecret({ label: "Token", pluginId: "shop", secretKey: "token", value, ...changes });
const approve = (handle: string, name: string, changes: object = {}) =>
  setDcpSecretHostApproval({
    handle,
    host: name,
    approved: true,
    actorId: "ada",
    authorization: "server_verified_admin",
    ...changes,
  });

it("gives each secret its own handle, even with long names and within one millisecond", () => {
  const pluginId = "p".repeat(100);
  const handles = ["a", "b", "b"].map(
    (secretKey, index) => store(`value ${index}`, { pluginId, secretKey }).handle,
  );
  expect(new Set(handles).size).toBe(3);
  expect(["a", "b"].map((key) => resolveDcpLocalSecretValue(pluginId, key))).toEqual([
    "value 0",
    "value 2",
  ]);
  expect(getDcpLocalSecretNamesForPlugin(pluginId)).toEqual(["a", "b"]);
  expect(getDcpLocalSecretNamesForPlugin(pluginId, [])).toEqual([]);
});

it("keeps owner and approved hosts when a value changes, and uses only the newest secret", () => {
  const { handle } = store("first", { scopes: ["read"] });
  approve(handle, " API.Shop.test ");
  expect(store(" second ", { handle, pluginId: "other", scopes: [] })).toMatchObject({
    pluginId: "shop",
    scopes: [],
  });
  const current = () => [
    resolveDcpLocalSecretValue("shop", "token"),
    isDcpSecretHostApproved("shop", "token", "api.shop.TEST"),
  ];
  expect(current()).toEqual(["second", true]);
  expect(isDcpSecretHostApproved("shop", "token", "api.shop.test.")).toBe(false);
  store("third");
  expect(current()).toEqual(["third", false]);
  vi.setSystemTime(Date.now() + 5);
  expect(approve(handle, "api.shop.test").hostApprovals).toHaveLength(1);
  expect(current()).toEqual(["second", true]);
});

it.each([
  "",
  "https://a.test",
  "a.test:8",
  "a.test:443",
  "a.test/",
  "me@a.test",
  "*.test",
  "bücher.test",
])("does not accept %j as a host name", (name) =>
  expect(() => approve(store("x").handle, name)).toThrow("Enter a hostname"),
);

it("refuses incomplete secrets and unauthorised approvals", () => {
  expect(() => store(" ", { label: " " })).toThrow("Secret label is required");
  expect(() => store(" ")).toThrow("Secret value is required");
  expect(() => approve("gone", "a.test")).toThrow("no longer exists");
  const { handle } = store("x", { pluginId: undefined });
  expect(() => approve(handle, "a.test", { authorization: "user" })).toThrow(
    "Only a server-verified",
  );
  expect(() => approve(handle, "a.test")).toThrow("owned by one DCP plugin");
  expect(approve(handle, "a.test", { approved: false }).hostApprovals).toEqual([]);
  removeDcpLocalSecret(handle);
  expect(readdirSync(folder)).toEqual([]);
});

it("loses no secrets when the keyring is locked or cannot decrypt them", () => {
  const { secretStorage } = desktop;
  const { handle } = store("precious");
  const bytes = readFileSync(join(folder, "secrets.json"));
  secretStorage.isAvailable = false;
  expect(() => store("new")).toThrow(/keyring|available/i);
  removeDcpLocalSecret(handle);
  secretStorage.isAvailable = true;
  expect(hasDcpLocalSecret("shop", "token")).toBe(true);

  vi.spyOn(secretStorage, "decrypt").mockImplementationOnce(() => expect.unreachable());
  store("new");
  expect(readFileSync(join(folder, `secrets.json.unreadable-${Date.now()}`))).toEqual(bytes);
});

it("reads a file of version 1 without its host approvals, and skips only invalid records", () => {
  const secret = { ...approve(store("x").handle, "a.test"), value: "x" };
  const text = JSON.stringify({ version: 1, secrets: [null, secret] });
  writeFileSync(join(folder, "secrets.json"), desktop.secretStorage.encrypt(text));
  expect(listDcpLocalSecrets()).toMatchObject([{ label: "Token", hostApprovals: [] }]);
});
