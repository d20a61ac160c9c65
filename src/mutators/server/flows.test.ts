/*
 * Runs the server's `flows` mutators against a test database and then reads the rows they wrote.
 * The fixtures store nodes and results directly, and a mutator is then called with arguments that
 * are partly false, outdated or forbidden. Expected cache keys and content hashes are computed
 * here with the shared hashing functions, so a change in what goes into them shows up as a
 * failure. The tests share one database, so each one works on rows it has created itself.
 */
import { randomUUID } from "node:crypto";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { sha256Hex } from "../../base/hashing.ts";
import { AUTOMATION_SCRIPT_ROWS_MESSAGE } from "../../shared/nodes/node-connections.ts";
import { nodeDataIdentity } from "../../shared/nodes/node-identity.ts";
import type { ExecuteNodeArgs } from "../nodes/queueing.ts";
import { databaseForFile, storeNode, storeResult, timestamp } from "../testing/fixtures.ts";
import { COLLEAGUE, server } from "../testing/test-database.ts";

/**
 * Shared by all tests in this file, so a test that alters the schema has to undo that.
 */
const db = await databaseForFile();
const { flows } = server;

/**
 * The key that a run should get. Without further arguments, the node has no upstream data.
 */
const keyOf = (nodeId: string, renderedContent: string, ...upstreamDataVersions: string[]) =>
  nodeDataIdentity({ nodeId, renderedContent, upstreamDataVersions });
/**
 * The order of the fields matters: a test below hashes the JSON of this object and expects the
 * hash of the stored spec.
 */
const localQuery = (code: string, ...nodeIds: string[]) => ({
  kind: "local_query",
  engine: "duckdb",
  code,
  inputs: nodeIds.map((nodeId) => ({ role: "data", nodeId })),
});
const SCRIPT = { kind: "external_source", connectorId: "automation-script" };

/**
 * Queues a run under a fresh id and returns its row, so the same arguments can be used repeatedly.
 */
async function execute(args: Omit<ExecuteNodeArgs, "runId" | "timestamp">) {
  const runId = randomUUID();
  await db.run(flows.executeNode({ ...args, runId, timestamp }));
  return db.row("node_runs", runId);
}

describe("executeNode", () => {
  it("computes cache keys from stored specs and results, not from the caller's spec", async () => {
    const source = await storeNode(db, { kind: "warehouse_query", code: "select 0" });
    await storeResult(db, source.versionId);
    // A second result of the same version, dated one millisecond after the shared timestamp. The
    // expectations below require this one to be used, and its key makes it recognizable.
    const sourceRun = await storeResult(db, source.versionId, {
      created_at: new Date(timestamp + 1),
      cache_key: "newest",
    });
    // The second input isn't a UUID. It must neither make the computation fail nor count as
    // upstream data.
    const middle = await storeNode(db, localQuery("select 1", source.nodeId, "no-uuid"));
    const target = await storeNode(db, localQuery("select 2", middle.nodeId, source.nodeId));
    // `source` isn't part of the request, so the id of its latest stored run stands for its data.
    // `middle` is queued too and has no result yet, so its own key stands for it in the key of
    // `target`.
    const middleKey = keyOf(middle.nodeId, "select 1", sourceRun);
    const upstreamRun = { ...middle, runId: randomUUID() };

    // Three requests that must all run the stored "select 2": one without a spec, one with a false
    // spec and one that looks like an edit.
    const claims = [
      {},
      { currentSpec: localQuery("select 9") },
      // not an edit, because the SQL is that of `currentSpec`
      {
        currentSpec: localQuery("same"),
        sql: "same",
        newVersionId: randomUUID(),
        versionOrdinal: 1,
      },
    ];
    // All three requests contain the same upstream run id, so queueing a run that already exists
    // must not fail.
    for (const claim of claims) {
      // The version stays that of `target`, even if the claim offers a new version id. Only
      // `source` is listed as an upstream input, because `middle` is still to be run.
      expect(await execute({ ...target, ...claim, upstreamRuns: [upstreamRun] })).toMatchObject({
        version_id: target.versionId,
        status: "queued",
        cache_key: keyOf(target.nodeId, "select 2", middleKey, sourceRun),
        upstream_inputs: [{ ...source, nodeRunId: sourceRun, cacheKey: "newest" }],
      });
    }
    expect(await db.row("node_runs", upstreamRun.runId)).toMatchObject({ cache_key: middleKey });
    // Queueing alone doesn't make a run the version's latest one.
    expect(await db.row("node_versions", target.versionId)).toMatchObject({ latest_run_id: null });
  });

  it("runs edited SQL as a new version", async () => {
    const currentSpec = { kind: "transform", engine: "duckdb", code: "select 1" };
    const node = await storeNode(db, currentSpec);
    // The caller has not seen the node's first version yet.
    const edit = { ...node, currentSpec, sql: "", newVersionId: randomUUID(), versionOrdinal: 0 };
    // The run belongs to the new version, and its key comes from the edited SQL.
    expect(await execute(edit)).toMatchObject({
      version_id: edit.newVersionId,
      cache_key: keyOf(node.nodeId, ""),
    });
    // The node was stored as a "transform". Editing its SQL turns it into a "local_query".
    expect(await db.row("nodes", node.nodeId)).toMatchObject({
      latest_version_id: edit.newVersionId,
      type: "local_query",
    });
    // The caller's ordinal 0 is ignored. The node already has version 1, so the new one gets
    // number 2. The hash shows that the new spec also has an `inputs` list, which the old one
    // lacked.
    expect(await db.row("node_versions", edit.newVersionId)).toMatchObject({
      version_ordinal: 2,
      state: "draft",
      content_hash: sha256Hex(JSON.stringify(localQuery(""))),
    });
    // The second call has a fresh run id but the same version id, and is refused because of the
    // latter.
    await expect(execute(edit)).rejects.toMatchObject({
      cause: { message: `The id ${edit.newVersionId} is already in use` },
    });
  });

  it("gives versions different numbers when they are created concurrently", async () => {
    const currentSpec = localQuery("select 1");
    const node = await storeNode(db, currentSpec);
    const visualizationId = await db.insert("dag_visualizations");
    // Every call claims ordinal 1, so the numbers can only differ if the server assigns them.
    const marks = { marks: [], vizSpec: {}, dataBindings: [], versionOrdinal: 1, timestamp };
    // Makes four pairs of one node edit and one visualization save. The calls start while the
    // array is built, so all eight overlap.
    const edits = Array.from({ length: 4 }, (_, index) => [
      execute({
        ...node,
        currentSpec,
        sql: `select ${index + 2}`,
        newVersionId: randomUUID(),
        versionOrdinal: 1,
      }),
      db.run(
        flows.updateVisualizationSettings({ ...marks, visualizationId, versionId: randomUUID() }),
      ),
    ]);
    await Promise.all(edits.flat());
    // Table and column names can't be bound as parameters, so they are put into the SQL directly.
    // They are literals in this test. The cast to int makes the driver return numbers that can be
    // compared with the lists below.
    const ordinalsOf = async (table: string, owner: string, id: string) =>
      (
        await db.rows(
          `select version_ordinal::int as n from ${table} where ${owner} = $1 order by 1`,
          id,
        )
      ).map(({ n }) => n);
    // The node starts with version 1 and gets four more. The visualization was inserted without a
    // version, so its four saves start at 1. Neither list may have a gap or a duplicate.
    expect(await ordinalsOf("node_versions", "node_id", node.nodeId)).toEqual([1, 2, 3, 4, 5]);
    expect(
      await ordinalsOf("dag_visualization_versions", "visualization_id", visualizationId),
    ).toEqual([1, 2, 3, 4]);
  });

  it("does not queue upstream runs that only an automation's script can do", async () => {
    const scripted = { ...(await storeNode(db, SCRIPT)), runId: randomUUID() };
    // Postgres ignores the case of a UUID, but a comparison of strings in JavaScript doesn't. The
    // upper-case id must be recognized as a script all the same.
    const upstreamRuns = [{ ...scripted, versionId: scripted.versionId.toUpperCase() }];
    expect(
      await execute({ ...(await storeNode(db, localQuery("select 1"))), upstreamRuns }),
    ).toBeDefined();
    // The requested run was queued, but its upstream run was left out without an error.
    expect(await db.row("node_runs", scripted.runId)).toBeUndefined();
  });

  it("refuses nodes that the caller may not run", async () => {
    const plain = await storeNode(db, localQuery("select 1"));
    const model = await storeNode(db, { kind: "model" });
    const analyticalDatabaseConfigId = await db.insert("analytical_database_configs", {
      name: "Old",
      archived_at: new Date(),
    });
    const archived = await storeNode(db, {
      kind: "warehouse_query",
      engine: "warehouse",
      analyticalDatabaseConfigId,
    });
    // Differs from `plain` only in being private, so privacy alone can cause its refusal.
    const hidden = await storeNode(db, localQuery("select 1"), { is_private: true });
    // Each case breaks one rule. The second pairs a node with the version of another node. The
    // fourth reads a data model through an input without listing a run for it, and the last
    // reaches the archived connection only through an upstream run.
    for (const [args, message] of [
      [await storeNode(db, SCRIPT), AUTOMATION_SCRIPT_ROWS_MESSAGE],
      [{ ...plain, versionId: hidden.versionId }, `Node ${plain.nodeId} not found`],
      [hidden, "Private nodes cannot be mutated through this mutation"],
      [
        await storeNode(db, localQuery("select 1", model.nodeId)),
        `Data Model ${model.nodeId} cannot be consumed or executed as an ordinary node result`,
      ],
      [
        { ...plain, upstreamRuns: [{ ...archived, runId: randomUUID() }] },
        'Connection "Old" is archived. Select an active connection to run this node.',
      ],
    ] as const) {
      await expect(execute(args)).rejects.toThrow(message);
    }
  });

  it("queues the runs under provisional keys if the final keys cannot be computed", async () => {
    // Keeps the expected warning out of the test output and records it for the check at the end.
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const upstream = { ...(await storeNode(db, localQuery("select 1"))), runId: randomUUID() };
    const target = await storeNode(db, localQuery("select 2", upstream.nodeId));
    // Breaks the query for the final keys, which reads `n.name`, while the other steps still work.
    // The column gets its name back even if an expectation fails, because later tests use the same
    // table.
    await db.rows("alter table nodes rename name to broken");
    onTestFinished(async () => {
      warn.mockRestore();
      await db.rows("alter table nodes rename broken to name");
    });
    // The provisional key of the requested run covers its own SQL but no upstream data. It still
    // comes from the stored "select 2" and not from the caller's spec.
    expect(
      await execute({ ...target, currentSpec: localQuery("a lie"), upstreamRuns: [upstream] }),
    ).toMatchObject({ cache_key: keyOf(target.nodeId, "select 2") });
    // An upstream run gets a placeholder made from its run id, so it can't match the key of
    // another run.
    expect(await db.row("node_runs", upstream.runId)).toMatchObject({
      cache_key: `pending-run-${upstream.runId}`,
    });
    expect(warn).toHaveBeenCalledExactlyOnceWith(
      "Failed to compute node run cache metadata; falling back to provisional cache keys",
      {
        cause: expect.objectContaining({ message: "column n.name does not exist" }),
      },
    );
  });
});

it("creates a node only under new ids, and hashes the fields of its spec in order", async () => {
  const old = await storeNode(db, localQuery("select 1"));
  const args = {
    nodeId: randomUUID(),
    versionId: randomUUID(),
    flowId: randomUUID(),
    name: "n",
    code: "q",
    engine: "warehouse",
    upstreamNodeIds: [old.nodeId],
    analyticalDatabaseConfigId: "c",
    timestamp,
  } as const;
  // Each round replaces one new id with a used one and leaves the other new, so both ids are shown
  // to be checked.
  for (const field of ["nodeId", "versionId"] as const) {
    await expect(db.run(flows.createQueryNode({ ...args, [field]: old[field] }))).rejects.toThrow(
      `The id ${old[field]} is already in use`,
    );
  }
  // Succeeds with the ids from the failed attempts, so those left no rows behind.
  await db.run(flows.createQueryNode(args));
  expect(await db.row("nodes", args.nodeId)).toMatchObject({
    type: "warehouse_query",
    latest_version_id: args.versionId,
  });
  // The JSON is written out because the hash depends on the order of the fields. The same fields
  // in another order would give another hash. The upstream node is in `dependsOn`, while `inputs`
  // stays empty.
  expect((await db.row("node_versions", args.versionId)).content_hash).toBe(
    sha256Hex(
      `{"kind":"warehouse_query","engine":"warehouse","code":"q","inputs":[],"analyticalDatabaseConfigId":"c","dependsOn":["${old.nodeId}"]}`,
    ),
  );
});

it("deletes a node's links in current report versions, if the user may edit them", async () => {
  const { nodeId } = await storeNode(db, localQuery("select 1"));
  const reportId = await db.insert("reports", { created_by: "me" });
  const [old, current] = [
    await db.insert("report_versions", { report_id: reportId }),
    await db.insert("report_versions", { report_id: reportId }),
  ];
  // Makes the second version current, so the first one stands for the report's history.
  await db.rows("update reports set current_version_id = $2 where id = $1", reportId, current);
  const oldLink = await db.insert("report_node_items", { report_version_id: old, node_id: nodeId });
  await db.insert("report_node_items", { report_version_id: current, node_id: nodeId });
  // The caller's list is wrong on purpose: it names the link in the old version and omits the one
  // in the current version.
  const call = flows.deleteNodeCascade({
    nodeIds: [nodeId],
    visualizationIds: [],
    reportItemIds: [],
    reportNodeItemIds: [oldLink],
    timestamp,
  });
  // Has to come before the successful call, while the current link that leads to the report still
  // exists.
  await expect(db.run(call, COLLEAGUE)).rejects.toThrow("Report access denied");
  await db.run(call);
  // The reverse of what the caller asked for: the link in the old version remains and the current
  // one is gone.
  expect(await db.rows("select id from report_node_items where node_id = $1", nodeId)).toEqual([
    { id: oldLink },
  ]);
  // The node's row is kept and marked as archived.
  expect(await db.row("nodes", nodeId)).toMatchObject({ archived: true });
});

// Only the first run may change. The second has already finished and the third is private, and for
// both the call must succeed without any effect.
it.each([
  [{ status: "queued" }, "canceling"],
  [{ status: "succeeded" }, "succeeded"],
  [{ status: "running", is_private: true }, "running"],
])("after an attempt to cancel it, a run with %o has the status %s", async (run, status) => {
  const nodeRunId = await db.insert("node_runs", run);
  // No version "v" was stored. The server finds the run by its own id alone.
  await db.run(flows.cancelNodeRun({ nodeRunId, versionId: "v", timestamp }));
  expect(await db.row("node_runs", nodeRunId)).toMatchObject({ status });
});
