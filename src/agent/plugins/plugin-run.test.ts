import { readFile, realpath } from "node:fs/promises";
import { join } from "node:path";
import { Effect } from "effect";
import { expect, it, vi } from "vitest";
import { sampleManifest, writeFiles } from "../../dcp/workspace/testing/sample-plugin.ts";
import { agentHost } from "../host.ts";
import { captureLog, setUpTestHost } from "../runtimes/testing/test-host.ts";
import type { PluginAnswer, PluginExecution, PluginHost } from "../plugin-host.ts";
import { executeDcpPlugin } from "./plugin-run.ts";

const STORED = {
  storedPath: '/private/my "place"/a.csv',
  displayName: "a.csv",
  hasHeaders: true,
} as const;
const LOCAL_CSV = { pluginId: "csv-file", sourceKey: "local" };

const binding = (key: string, required: boolean) => ({
  key,
  label: `The ${key}`,
  required,
  scopes: [],
  provider: "desktop_secure_storage",
  visibility: "desktop_local_only",
  valuePolicy: "runtime_injection",
});
const manifest = (trust: object = {}) => ({
  ...sampleManifest,
  pluginVersion: "1.2.0",
  trust: { ...sampleManifest.trust, permissions: { secrets: ["stored"] }, ...trust },
});

async function setUp(
  execute = async (execution: PluginExecution): Promise<PluginAnswer> => ({
    answer: { ...execution },
    rowLists: [],
  }),
) {
  const read: PluginHost["safeReadDcpPluginFile"] = (file) =>
    readFile(join(file.pluginPath, file.relativePath), "utf8");
  const host: PluginHost = {
    getDcpLocalSecretNamesForPlugin: (_plugin, keys) => keys.filter((key) => key === "stored"),
    executeDcpPluginInSandbox: execute,
    readDcpLocalSqlTransportPolicies: () => [],
    readDcpLocalSqlTransportSecretValues: () => ({}),
    resolveSafeDcpPluginPath: ({ pluginPath }) => realpath(pluginPath),
    safeReadDcpPluginFile: read,
    safeReadDcpPluginFileIfPresent: (file) => Promise.resolve(read(file)).catch(() => undefined),
  };
  const { root } = setUpTestHost({
    loadPluginHost: async () => host,
    localCsv: {
      ...agentHost().localCsv,
      resolveLocalCsvSourceRef: async ({ localSourceRef }) =>
        localSourceRef === "$&ref" ? STORED : undefined,
    },
  });
  vi.stubEnv("HALVEX_DCP_PLUGIN_WORKSPACE", root);
  const files = {
    "csv-file/manifest.json": manifest(),
    "needy/manifest.json": manifest({
      secretBindings: [binding("stored", true), binding("key", true), binding("extra", false)],
    }),
    "granted/manifest.json": manifest(),
    "granted/install-record.json": {
      version: "1.0.0",
      pluginId: "granted",
      pluginVersion: "1.2.0",
      installedAt: "2026-01-01T00:00:00.000Z",
      entrypoint: { path: "a.js", sha256: "0" },
      permissions: { secrets: [] },
    },
  };
  await Effect.runPromise(writeFiles(join(root, "registry"), files));
}

const run = async (given: object) => {
  const pieces = await executeDcpPlugin({
    pluginId: "granted",
    pluginVersion: "1.2.0",
    sourceKey: "rows",
    input: {},
    orgId: "org",
    ...given,
  });
  return JSON.parse([...pieces].join(""));
};

it("runs a plugin with what its installation granted, or else with what its manifest asks for", async () => {
  await setUp();
  expect(await run({ input: { storedPath: "x" } })).toMatchObject({
    spec: { connectorId: "granted", input: { storedPath: "x" } },
    secretNames: ["stored"],
    hostPermissions: { secrets: [] },
    trustTier: "local_user_trusted",
  });
  expect(await run({ pluginId: "csv-file" })).toMatchObject({
    hostPermissions: { secrets: ["stored"] },
  });
});

it.each([
  [
    { ...LOCAL_CSV, input: { localSourceRef: "  ", storedPath: "/etc/passwd" } },
    "must reference a CSV",
  ],
  [{ ...LOCAL_CSV, input: { localSourceRef: "other" } }, "is not attached to this desktop"],
  [{ pluginId: "../drafts/mine" }, "Invalid DCP plugin ID"],
  [{ pluginId: ".." }, "Invalid DCP plugin ID"],
  [{ pluginId: "absent" }, "Installed DCP plugin not found: absent"],
  [{ pluginVersion: "1.3.0" }, "is version 1.2.0, not 1.3.0"],
  [{ pluginId: "needy" }, /Missing required local secrets: The key$/],
])("refuses %j", async (given, why) => {
  await setUp();
  await expect(run(given)).rejects.toThrow(why);
});

it("says so in a build without a plugin host", async () => {
  setUpTestHost();
  await expect(run({})).rejects.toThrow("Connector plugins are not available in this build");
});

it("shows where a local CSV file lies neither in a result, nor in a failure, nor in the log", async () => {
  await setUp(async ({ spec: { input } }) => {
    if (input["hasHeaders"] === false) throw new Error(`Cannot read ${STORED.storedPath}`);
    const row = (value: unknown) => JSON.stringify([{ [`of ${STORED.storedPath}`]: value }]);
    return {
      answer: { normalizedInput: input, result: { rows: [], metadata: input } },
      rowLists: [row(input), "[]", ` ${row(1)}\n`],
    };
  });
  const log = captureLog();
  const input = { localSourceRef: "$&ref", storedPath: "/etc/passwd", columnNames: [" ", ""] };
  const shown = { localSourceRef: "$&ref", displayName: "a.csv", hasHeaders: true };
  const masked = { ...shown, storedPath: "desktop-local-source:$&ref" };
  expect(await run({ ...LOCAL_CSV, input })).toEqual({
    normalizedInput: shown,
    result: {
      metadata: masked,
      rows: [{ "of desktop-local-source:$&ref": masked }, { "of desktop-local-source:$&ref": 1 }],
    },
  });
  await expect(run({ ...LOCAL_CSV, input: { ...input, hasHeaders: false } })).rejects.toThrow(
    /^Local CSV execution failed on this desktop/,
  );
  expect(log()).not.toContain("/private");
});
