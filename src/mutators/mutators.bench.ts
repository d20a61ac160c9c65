/**
 * Measures how long it takes to build the client registry, and to run the two slowest mutators
 * among 200,000 stored node versions.
 */
import { randomUUID } from "node:crypto";
import type { Call } from "./testing/test-database.ts";

// Loaded before the measurement, because the desktop has loaded these modules anyway.
await Promise.all([import("effect"), import("../shared/sync/synced-queries.ts")]);
await measure("building the client registry", 100, () => import("./client-mutator-registry.ts"));

const { server, startTestDatabase } = await import("./testing/test-database.ts");
const db = await startTestDatabase();

// 20,000 nodes with ten versions each. The first 1,000 nodes form 100 levels, and each reads two
// nodes of the level below. 200 other nodes are each drawn by a visualization.
const id = (kind: string, number: string) => `md5('${kind}' || (${number}))::uuid`;
const input = (number: string) =>
  `jsonb_build_object('role', 'data', 'nodeId', ${id("node", number)})`;
await db.rows(`
  insert into nodes (id, organization_id, type, latest_version_id)
  select ${id("node", "n")}, 'mine', 'local_query', ${id("version", "n * 10 + 9")}
  from generate_series(0, 19999) n`);
await db.rows(`
  insert into node_versions (id, organization_id, node_id, version_ordinal, spec)
  select ${id("version", "n * 10 + v")}, 'mine', ${id("node", "n")}, v, jsonb_build_object(
    'kind', 'local_query', 'code', 'select ' || n, 'inputs', case when n between 10 and 999
      then jsonb_build_array(${input("n - 10")}, ${input("n / 10 * 10 - 10 + (n + 1) % 10")}) else '[]' end)
  from generate_series(0, 19999) n, generate_series(0, 9) v`);
await db.rows(`
  insert into node_runs (organization_id, version_id, status, format, storage_uri, cache_key, created_at)
  select 'mine', latest_version_id, 'succeeded', 'parquet', 's3://result', id, now() from nodes`);
const content = await db.rows(`
  insert into dag_visualization_versions (organization_id, visualization_id, version_ordinal, data_bindings)
  select 'mine', gen_random_uuid(), 1, jsonb_build_array(${input("n")}) from generate_series(1000, 1199) n
  returning 'chart' as type, visualization_id as "visualizationId"`);
const inputs = await db.rows(
  `select ${id("node", "n")} as "nodeId" from generate_series(990, 999) n`,
);
const nodeId = await db.insert("nodes");
const versionId = await db.insert("node_versions", {
  node_id: nodeId,
  spec: { kind: "local_query", code: "select 1", inputs },
});
await db.rows("analyze");

const timestamp = Date.now();
const run = (name: string, call: Call) => measure(name, 500, () => db.run(call));
// The first mutation also reads the database's schema.
await db.run(server.nodes.updateNode({ nodeId, name: "top", timestamp }));
await run(
  "saving a report with 200 visualizations",
  server.reports.updateReportContent({
    reportId: await db.insert("reports", { created_by: "me" }),
    content,
    newVersionId: randomUUID(),
    currentVersionId: null,
    currentVersionNumber: null,
    currentVersionReportItems: [],
    currentVersionReportNodeItems: [],
    timestamp,
  }),
);
await run(
  "queueing a run above 1,000 nodes in 100 levels",
  server.flows.executeNode({ nodeId, versionId, runId: randomUUID(), timestamp }),
);
await db.stop();

async function measure(name: string, aimMs: number, work: () => Promise<unknown>) {
  const startedAt = performance.now();
  await work();
  console.log(`${name}: ${(performance.now() - startedAt).toFixed(0)} ms (aim: under ${aimMs} ms)`);
}
