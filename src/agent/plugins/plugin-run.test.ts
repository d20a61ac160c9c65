import { expect, it, vi } from "vitest";
import type { PluginAnswer, PluginHost, PluginSource } from "../plugin-host.ts";
import {
  captureLog,
  setUpTestAgentApplication,
} from "../runtimes/testing/test-agent-application.ts";
import { executeDcpPlugin } from "./plugin-run.ts";

const STORED = {
  storedPath: '/private/my "place"/a.csv',
  displayName: "a.csv",
  hasHeaders: true,
} as const;
const LOCAL_CSV = { pluginId: "csv-file", sourceKey: "local" };

function setUp(
  run = async (source: PluginSource): Promise<PluginAnswer> => ({
    answer: { ...source },
    rowLists: [],
  }),
) {
  const host: PluginHost = {
    openInstalledPlugin: (root, pluginId) =>
      pluginId === "absent" || root !== "/workspace"
        ? undefined
        : { version: "1.2.0", missingSecrets: pluginId === "needy" ? ["The key"] : [], run },
  };
  const { localCsv } = setUpTestAgentApplication({ loadPluginHost: async () => host });
  localCsv.resolveLocalCsvSourceRef = async ({ localSourceRef }) =>
    localSourceRef === "$&ref" ? STORED : undefined;
  vi.stubEnv("HALVEX_DCP_PLUGIN_WORKSPACE", "/workspace");
}

const run = async (given: object) => {
  const pieces = await executeDcpPlugin({
    pluginId: "shop",
    pluginVersion: "1.2.0",
    sourceKey: "rows",
    input: {},
    orgId: "org",
    ...given,
  });
  return JSON.parse([...pieces].join(""));
};

it("runs the source that an agent names", async () => {
  setUp();
  expect(await run({ input: { storedPath: "x" } })).toMatchObject({
    orgId: "org",
    spec: { connectorId: "shop", sourceKey: "rows", input: { storedPath: "x" } },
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
])("refuses to run a plugin for the request %j", async (given, why) => {
  setUp();
  await expect(run(given)).rejects.toThrow(why);
});

it("rejects every run in a build without a plugin host", async () => {
  setUpTestAgentApplication();
  await expect(run({})).rejects.toThrow("Connector plugins are not available in this build");
});

it("hides the path of a local CSV file in results, errors and the log", async () => {
  setUp(async ({ spec: { input } }) => {
    if (input["hasHeaders"] === false) throw new Error(`Cannot read ${STORED.storedPath}`);
    const row = (value: unknown) => JSON.stringify([{ [`of ${STORED.storedPath}`]: value }]);
    return {
      answer: { normalizedInput: input, result: { rows: [], metadata: input } },
      rowLists: [row(input), "[]", ` ${row(1)}\n`],
    };
  });
  const log = captureLog();
  // This text replaces the path, and its `$&` must stay as it is.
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
