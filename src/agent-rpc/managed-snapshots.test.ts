import { randomUUID } from "node:crypto";
import { Effect } from "effect";
import { expect, it, onTestFinished } from "vitest";
import { sha256Hex } from "../base/hashing.ts";
import { runPromise } from "../base/run-promise.ts";
import { makeManagedDatasetSnapshot, resolveManagedDatasetSnapshots } from "./managed-snapshots.ts";
import { startAgentRpcService } from "./testing/agent-rpc-service.ts";

const config = { serverUrl: "", apiToken: "token", orgId: "org" };
const saved = {
  config,
  datasetId: "d",
  datasetName: "Sales",
  managedDatasetId: "md",
  materializationId: "m",
  materializationVersion: 2,
  nodeRunId: "run",
  rowCount: 5_000_000,
  byteSize: 536_870_912,
  columns: [{ type: "INT", name: "a", description: "left out" }],
};
const receipt = {
  status: "fresh",
  observationAt: null,
  freshnessMaxAgeSeconds: 60,
  snapshot: { id: "m", version: 2 },
} as const;

it("derives a snapshot's table name from everything that identifies the snapshot", async () => {
  const schemaHash = sha256Hex('[{"name":"a","type":"INT"}]');
  expect(
    await runPromise(makeManagedDatasetSnapshot({ ...saved, freshness: receipt })),
  ).toMatchObject({
    schemaHash,
    tableName: `__kelto_snapshot_${sha256Hex(`["org","d","md","m",2,"${schemaHash}"]`)}`,
    freshnessAtResolution: { status: "fresh", resolvedAt: expect.any(String) },
  });
});

it.each([
  [{ rowCount: 5_000_001 }, "exceeds the local materialization budget"],
  [{ byteSize: 536_870_913 }, "exceeds the local materialization budget"],
  [
    { freshness: { ...receipt, status: "refreshing" as const } },
    "not achieved (refreshing) for snapshot m v2.",
  ],
  [{ freshness: receipt, materializationVersion: 3 }, "does not match the resolved snapshot"],
])("refuses a snapshot with %j", async (changes, why) => {
  await expect(runPromise(makeManagedDatasetSnapshot({ ...saved, ...changes }))).rejects.toThrow(
    why,
  );
});

it("returns one snapshot for each dataset in order, or fails if one is missing", async () => {
  const [a, b, uncounted] = [randomUUID(), randomUUID(), randomUUID()];
  const { serverUrl, close } = await startAgentRpcService({
    GetDatasetSourceContext: ({ datasetIds }) =>
      Effect.succeed(
        datasetIds.toReversed().map((datasetId) => ({
          datasetId,
          datasetName: "",
          columnSchema: [],
          source: {
            connectorId: "",
            connectorVersion: "",
            sourceKey: "",
            runner: "server",
            input: {},
          },
          managedDataset: {
            id: a,
            sourceKind: "dcp_plugin",
            materialization: {
              id: a,
              materializationVersion: 1,
              nodeRunId: a,
              rowCount: datasetId === uncounted ? undefined : 0,
            },
          },
        })),
      ),
  });
  onTestFinished(close);
  const resolve = (...ids: string[]) =>
    runPromise(resolveManagedDatasetSnapshots({ ...config, serverUrl }, ids));
  expect(await resolve(a, b, a)).toMatchObject([{ datasetId: a }, { datasetId: b }]);
  await expect(resolve(a, uncounted)).rejects.toThrow(
    `${uncounted} has no accessible saved snapshot`,
  );
  await expect(resolve("no UUID")).rejects.toThrow("Invalid managed dataset snapshot metadata.");
  await close();
  expect(await resolve()).toEqual([]);
  await expect(resolve(a)).rejects.toThrow("Could not authorize managed dataset snapshots.");
});
