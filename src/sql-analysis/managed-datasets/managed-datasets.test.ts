import { randomUUID } from "node:crypto";
import { Effect } from "effect";
import { afterAll, expect, it } from "vitest";
import { startAgentRpcService } from "../../agent-rpc/testing/agent-rpc-service.ts";
import { SqlParser } from "../parse-client.ts";
import { analysisForTests } from "../testing/marked-sql.ts";
import { resolveManagedAddressSnapshots } from "./address-snapshots.ts";
import { type ManagedDatasetQueryRequest, resolveManagedDatasetQuery } from "./resolve-query.ts";

const { run } = analysisForTests();
const [deals, leads, oldLeads, snapshotId] = [
  randomUUID(),
  randomUUID(),
  randomUUID(),
  randomUUID(),
];
const quoted = randomUUID();
const address = { connection: "crm", dataset: "leads" };
const asked: unknown[] = [];
const { serverUrl, close } = await startAgentRpcService({
  GetManagedDatasetQueryCatalog: () =>
    Effect.succeed([
      { id: deals, name: "Deals" },
      { id: leads, name: "New leads", sqlAddress: address },
      { id: oldLeads, name: "leads" },
      { id: quoted, name: 'The "A" list' },
    ]),
  ResolveManagedDatasetSqlBindings: (payload) => {
    asked.push(payload);
    const snapshot = { id: snapshotId, version: 3, nodeRunId: randomUUID(), rowCount: 7 };
    const columnSchema = [{ name: "a", type: "INT" }];
    return Effect.succeed([
      {
        datasetId: leads,
        datasetName: "New leads",
        managedDatasetId: randomUUID(),
        columnSchema,
        address,
        snapshot,
      },
    ]);
  },
});
afterAll(close);
const config = { serverUrl, apiToken: "token", orgId: "org" };
const withoutCloud = { ...config, serverUrl: `${serverUrl}/gone` };

const resolve = (sql: string, more?: Partial<ManagedDatasetQueryRequest>) =>
  run(
    resolveManagedDatasetQuery({ config, databaseConfigId: "db", sql, localTables: [], ...more }),
  );

it("finds datasets by name, address and id, with their places in the SQL", async () => {
  const canonical = `"DATASET:${oldLeads.toUpperCase()}"`;
  const sql = `select '😀' from {outputTableName:n-1}, deals d, CRM."leads", ${canonical}`;
  const bindings = await resolve(sql);
  expect(bindings.map(({ start, end }) => sql.slice(start, end))).toEqual([
    "deals",
    'CRM."leads"',
    canonical,
  ]);
  expect(bindings).toMatchObject([
    { datasetId: deals, hasAlias: true, qualified: false },
    { datasetId: leads, name: "CRM.leads", hasAlias: false, qualified: true, address },
    { datasetId: oldLeads },
  ]);
});

it.each<[string, Partial<ManagedDatasetQueryRequest>, string[]]>([
  ["select 1 from deals", { localTables: ["DEALS"] }, []],
  ["with deals as (select 1 from deals) select 1 from deals, other.deals", {}, [deals]],
  ["with recursive deals as (select 1 from deals) select 1 from deals", {}, []],
  // In SQL that cannot be parsed, `deals` may be any word.
  ["select (from deals", {}, []],
  ['select 1 from "The ""A"" list"', {}, [quoted]],
  // Without the list of datasets from the cloud, only ids are recognised.
  [`select 1 from deals, "dataset:${leads}"`, { config: withoutCloud }, [leads]],
])("finds only the datasets that are neither local tables nor CTEs: %s", async (sql, more, ids) => {
  expect((await resolve(sql, more)).map(({ datasetId }) => datasetId)).toEqual(ids);
});

it.each<[string, Partial<ManagedDatasetQueryRequest>, string]>([
  ["select 1 from leads", {}, `canonical reference: "dataset:${leads}", "dataset:${oldLeads}".`],
  [
    "select 1 from crm.leads",
    { localRelations: [{ schema: "CRM", name: "leads" }] },
    `"crm"."leads" collides`,
  ],
  [
    `select 1 from "dataset:${deals}"`,
    { localTables: [`dataset:${deals}`] },
    "collides with a canonical",
  ],
  ["select 1 from deals; select 2", {}, "one read-only SELECT"],
  ["delete from deals", {}, "one read-only SELECT"],
  ["select (from crm.leads", {}, "No datasets were loaded."],
])("refuses SQL that is ambiguous, broken or not a single SELECT: %s", async (sql, more, why) => {
  await expect(resolve(sql, more)).rejects.toThrow(why);
});

it("fails without the parser if the SQL has an id or address, but not if it only has a name", async () => {
  const withoutParser = (sql: string) =>
    resolveManagedDatasetQuery({ config, databaseConfigId: "db", sql, localTables: [] }).pipe(
      Effect.provideService(SqlParser, {
        parseSql: () => Effect.void,
        clearCache: () => Effect.void,
      }),
    );
  // "leads" may be a part of the address `crm.leads`.
  for (const name of [`"dataset:${deals}"`, "crm.leads", "leads"]) {
    await expect(run(withoutParser(`from ${name}`))).rejects.toThrow("No datasets were loaded.");
  }
  expect(await run(withoutParser("select count(*) as deals from mine"))).toEqual([]);
});

it("pins each dataset address to its current snapshot", async () => {
  const lookups = [{ kind: "address", ...address }] as const;
  expect(await run(resolveManagedAddressSnapshots(config, []))).toEqual([]);
  expect(await run(resolveManagedAddressSnapshots(config, lookups))).toMatchObject([
    {
      datasetId: leads,
      address,
      materializationId: snapshotId,
      materializationVersion: 3,
      rowCount: 7,
    },
  ]);
  expect(asked).toMatchObject([{ lookups, requestFreshness: true, waitForFreshnessMs: 1_000 }]);
  await expect(run(resolveManagedAddressSnapshots(withoutCloud, lookups))).rejects.toThrow(
    "Could not authorize",
  );
});
