/**
 * Tests that no mutator reaches another organisation's rows. Each mutator is called with arguments
 * that succeed. Then it is called again for each id in the arguments, with this id replaced by that
 * of the same item in the other organisation.
 */
import { mustGetMutator } from "@rocicorp/zero";
import { beforeAll, describe, expect, it } from "vitest";
import type { MutatorContext } from "../shared/mutator-environment.ts";
import { clientMutatorRegistry } from "./client-mutator-registry.ts";
import { mutatorNames } from "./mutator-names.ts";
import { databaseForFile, offlineClient, timestamp } from "./testing/fixtures.ts";
import { ADMIN, type Call, server } from "./testing/test-database.ts";

const db = await databaseForFile();

/**
 * The first eight digits of an id tell which organisation it belongs to. The rest is the same for
 * an item and its counterpart.
 */
const [MINE, THEIRS] = ["aaaaaaaa", "bbbbbbbb"];
let idCount = 0;
/**
 * The first id is `aaaaaaaa-0000-4000-8000-000000000001`. The counter is decimal, so after the
 * prefix an id holds only digits and dashes, which the search for ids in the last test relies on.
 */
const newId = () => `${MINE}-0000-4000-8000-${String(++idCount).padStart(12, "0")}`;
/**
 * Swaps the prefix wherever it occurs in the value, however deeply nested, by way of its JSON
 * text. Links between items therefore still fit together after the swap.
 */
const theirs = <Value>(value: Value): Value =>
  JSON.parse(JSON.stringify(value).replaceAll(MINE, THEIRS));

/**
 * Rows are only collected here. `beforeAll` inserts them in this order, once for each
 * organisation.
 */
const stored: { table: string; row: { id: string } }[] = [];
/**
 * Returns the id so that later rows and calls can refer to the row. An id is passed in when
 * another row had to mention it first.
 */
function store(table: string, columns: object = {}, id = newId()) {
  stored.push({ table, row: { id, ...columns } });
  return id;
}

/**
 * Named like the database column, as is `archived_at`, so that both can be used as shorthand in
 * the rows below.
 */
const created_by = ADMIN.userId;
const archived_at = "2025-01-01";
const connectionId = store("analytical_database_configs");
const archivedConnectionId = store("analytical_database_configs", { archived_at });
const datasetId = store("datasets", { dataset_name: "s.t", database_config_id: connectionId });
const flowId = store("flows");
/**
 * Serves both as the stored spec and as `currentSpec` in the `executeNode` calls, where its
 * connection id is one of the ids that get replaced.
 */
const spec = {
  kind: "warehouse_query",
  engine: "warehouse",
  code: "select 1",
  analyticalDatabaseConfigId: connectionId,
};
/**
 * The node and its version point at each other, so both ids must exist before either row is
 * described. The report and the artifact below follow the same pattern.
 */
const [nodeId, versionId] = [newId(), newId()];
store("nodes", { latest_version_id: versionId }, nodeId);
store("node_versions", { node_id: nodeId, version_ordinal: 1, spec }, versionId);
const nodeRunId = store("node_runs", { version_id: versionId, status: "running" });
const visualizationId = store("dag_visualizations");
const vizVersionId = store("dag_visualization_versions", {
  visualization_id: visualizationId,
  data_bindings: [{ nodeId }],
  created_by,
});
const [reportId, reportVersionId] = [newId(), newId()];
store("reports", { created_by, current_version_id: reportVersionId }, reportId);
store("report_versions", { report_id: reportId, version_number: 1 }, reportVersionId);
const reportItemId = store("report_items", {
  report_version_id: reportVersionId,
  visualization_id: visualizationId,
});
/**
 * Restoring and deleting are called on rows that are already archived, while archiving is called
 * on active ones. Each call thus starts from a row in a fitting state and does not depend on an
 * earlier call.
 */
const archivedReportId = store("reports", { created_by, status: "archived" });
const projectId = store("projects", { created_by });
const archivedProjectId = store("projects", { created_by, archived_at });
const linkId = store("project_context_links", { project_id: projectId, context_item_type: "file" });
const presetId = store("agent_presets", { created_by, category: "custom" });
const agentId = store("agents", { user_id: created_by });
const archivedAgentId = store("agents", { user_id: created_by, archived_at });
const messageId = store("agent_messages", { agent_id: agentId });
const recentItemId = store("recent_items", { user_id: created_by, item_id: agentId });
const metricId = store("metrics");
const subscriptionId = store("autorefresh_subscriptions", { flow_id: flowId });
const preferencesId = store("user_preferences", { user_id: created_by });
const notificationId = store("notification_items", {
  recipient_user_id: created_by,
  status: "unseen",
  subject_type: "agent",
  subject_id: agentId,
});
/**
 * `markRowUnread` gets this seen notification, `markRowSeen` the unseen one above, so each has
 * something to change.
 */
const seenId = store("notification_items", { recipient_user_id: created_by, status: "seen" });
const workItemId = store("work_items", {
  state: "open",
  assignee_principal_type: "user",
  assignee_principal_id: created_by,
});
/**
 * The document id is no row of its own. The artifact version, the element and the comment share
 * it, and this links the elements to their artifact.
 */
const [artifactId, artifactVersionId, docId] = [newId(), newId(), newId()];
store("artifacts", { current_version_id: artifactVersionId }, artifactId);
store("artifact_versions", { artifact_id: artifactId, element_doc_id: docId }, artifactVersionId);
const elementId = store("artifact_elements", { doc_id: docId });
const commentId = store("artifact_element_comments", { doc_id: docId });

/**
 * Kept in a constant because `ctx` must list the same id as eligible for `createAgent`.
 */
const newAgentId = newId();
/**
 * A function, so that each call creates a node under ids of its own. With shared ids, the calls
 * that `beforeAll` runs for the other organisation would try to create the same node repeatedly.
 */
const newNode = () => ({
  nodeId: newId(),
  versionId: newId(),
  flowId,
  name: "n",
  upstreamNodeIds: [nodeId],
  timestamp,
});
const code = { code: "select 2", analyticalDatabaseConfigId: connectionId };
/**
 * With an empty `vizSpec` and no marks, the stored spec becomes `{ type: "custom", config: {
 * componentType: "Chart", marks: [] } }`.
 */
const chart = {
  visualizationId,
  marks: [],
  vizSpec: {},
  dataBindings: [{ nodeId }],
  versionOrdinal: 1,
  timestamp,
};
/**
 * The node id appears twice in `config`. The last test replaces one occurrence at a time, so
 * `source` and `targetNodeId` are each tried with a foreign id while the other keeps the own one.
 */
const metric = {
  name: "m",
  analyticalDatabaseConfigId: connectionId,
  timestamp,
  config: {
    version: "v2",
    entityColumn: null,
    timeColumn: "day",
    valueColumn: null,
    aggregation: "count",
    dimensions: [],
    denominatorColumn: null,
    source: { type: "query_node", nodeId },
    targetNodeId: nodeId,
    datasetId,
  },
};
const link = { projectId, contextItemTitle: "t", timestamp };
/**
 * The id is not in the form made by `newId`, so the search for ids passes over it.
 */
const element = {
  id: "new",
  parentElementId: null,
  sortOrder: 0,
  kind: "text",
  tag: null,
  attrs: {},
  text: "t",
} as const;

const {
  artifactElements,
  flows,
  favorites,
  reports,
  autorefresh,
  agentPresets,
  triggerRules,
  projects,
  agents,
  admin,
  metrics,
  notifications,
  workItems,
} = server;
/**
 * Some mutators appear more than once, to reach different branches. `updateVisualizationSettings`
 * creates a version in one call and overwrites one in the other. The second `executeNode` passes
 * new SQL with a new version id and ordinal, and its SQL text contains a node id that is replaced
 * like the others. A new mutator needs an entry here, or the test that compares the names fails.
 */
const CALLS: readonly Call[] = [
  artifactElements.updateElementText({ docId, elementId, text: "t" }),
  artifactElements.insertElementRows({ docId, rows: [element] }),
  artifactElements.deleteElement({ docId, elementId, subtreeIds: [elementId] }),
  artifactElements.reorderSiblings({ docId, parentElementId: null, orderedIds: [elementId] }),
  artifactElements.updateElementAttrs({ docId, elementId, attrs: { a: 1 } }),
  artifactElements.createComment({ id: newId(), docId, elementId, body: "b", createdAt: 1 }),
  artifactElements.resolveComment({ commentId, docId, resolvedAt: timestamp }),
  flows.createFlowWithQueryNode({
    ...newNode(),
    flowId: newId(),
    runId: newId(),
    sql: "select 1",
    analyticalDatabaseConfigId: connectionId,
  }),
  flows.createQueryNode({ ...newNode(), ...code, engine: "warehouse" }),
  flows.createTransformNode({ ...newNode(), ...code, engine: "python" }),
  flows.createPrebakedTransformNode({
    ...newNode(),
    transformation: { id: "t", name: "t", type: "identity", options: {} },
  }),
  flows.updateVisualizationSettings({ ...chart, versionId: newId() }),
  flows.updateVisualizationSettings({ ...chart, existingVersionId: vizVersionId }),
  flows.deleteNodeCascade({
    nodeIds: [nodeId],
    visualizationIds: [visualizationId],
    reportItemIds: [reportItemId],
    reportNodeItemIds: [],
    timestamp,
  }),
  flows.executeNode({
    nodeId,
    versionId,
    runId: newId(),
    currentSpec: spec,
    upstreamRuns: [{ nodeId, versionId, runId: newId() }],
    timestamp,
  }),
  flows.executeNode({
    nodeId,
    versionId,
    runId: newId(),
    currentSpec: spec,
    sql: `select * from {outputTableName:${nodeId}}`,
    newVersionId: newId(),
    versionOrdinal: 1,
    timestamp,
  }),
  flows.cancelNodeRun({ nodeRunId, versionId, timestamp }),
  favorites.addFavorite({ itemType: "report", itemId: reportId }),
  favorites.addFavorite({ itemType: "node", itemId: nodeId }),
  favorites.reorderFavorites({
    orderedItems: [{ itemType: "node", itemId: nodeId, sortOrder: 2 }],
  }),
  favorites.removeFavorite({ itemType: "node", itemId: nodeId }),
  server.nodes.updateNode({ nodeId, name: "n", timestamp }),
  reports.updateReport({ reportId, title: "t", timestamp }),
  reports.refreshReport({ reportId, timestamp }),
  reports.updateReportContent({
    reportId,
    content: [{ type: "chart", visualizationId }],
    newVersionId: newId(),
    currentVersionId: reportVersionId,
    currentVersionNumber: 1,
    currentVersionReportItems: [{ visualizationId, vizVersionId }],
    currentVersionReportNodeItems: [{ nodeId, nodeVersionId: versionId }],
    timestamp,
  }),
  reports.archiveReport({ reportId, timestamp }),
  reports.restoreReport({ reportId: archivedReportId, timestamp }),
  autorefresh.upsertSubscription({ targetKind: "metric", targetId: metricId, timestamp }),
  autorefresh.upsertSubscription({ subscriptionId, intervalSeconds: 60, timestamp }),
  autorefresh.deleteSubscription({ subscriptionId, targetKind: "flow", timestamp }),
  server.visualizations.updateVisualization({ visualizationId, name: "n", timestamp }),
  agentPresets.createPreset({ id: newId(), name: "p", config: {}, projectId, timestamp }),
  agentPresets.updatePreset({ id: presetId, projectId, timestamp }),
  triggerRules.create({ name: "r", triggerType: "cron", triggerConfig: {}, presetId }),
  triggerRules.toggle({ id: "rule", enabled: true }),
  triggerRules.resetToSystemDefault({ id: "rule" }),
  triggerRules.update({ id: "rule" }),
  triggerRules.delete({ id: "rule" }),
  triggerRules.syncPresetUsergroups({ presetId, presetName: "p" }),
  triggerRules.deletePresetTriggers({ presetId }),
  projects.createProject({ id: newId(), name: "p", timestamp }),
  projects.updateProject({ projectId, name: "p", timestamp }),
  projects.setProjectHome({ projectId, homeArtifactId: artifactId, timestamp }),
  projects.updateShareSettings({
    projectId,
    shareScope: "private",
    previousMemberIds: [],
    members: [{ id: newId(), memberUserId: "u" }],
    timestamp,
  }),
  projects.archiveProject({ projectId }),
  projects.restoreProject({ projectId: archivedProjectId }),
  projects.deleteProject({ projectId: archivedProjectId }),
  projects.reorderProjects({ orderedProjects: [{ projectId, sortOrder: 3 }] }),
  projects.addContextLink({
    id: newId(),
    ...link,
    contextItemType: "report",
    contextItemId: reportId,
  }),
  projects.addContextLink({
    id: newId(),
    ...link,
    contextItemType: "dataset",
    contextItemId: datasetId,
  }),
  projects.removeContextLink({ id: linkId }),
  projects.setReportProject({ reportId, projectId, timestamp }),
  projects.setAgentProject({ agentId, projectId, timestamp }),
  projects.setAgentPresetProject({ presetId, projectId, timestamp }),
  agentPresets.deletePreset({ id: presetId, timestamp }),
  agents.setAgentLeaf({ agentId, leafMessageId: messageId, timestamp }),
  agents.createAgent({
    id: newAgentId,
    title: "t",
    status: "pending",
    mode: "generate",
    presetId,
    projectId,
    messages: [{ id: newId(), role: "user", parts: [] }],
    metadata: {},
    timestamp,
  }),
  agents.archiveAgent({ agentId, recentItemId, timestamp }),
  agents.restoreAgent({ agentId: archivedAgentId, timestamp }),
  agents.deleteAgent({ agentId: archivedAgentId }),
  admin.archiveAnalyticalDatabaseConfig({ id: connectionId, timestamp }),
  admin.unarchiveAnalyticalDatabaseConfig({ id: archivedConnectionId }),
  admin.deleteAnalyticalDatabaseConfig({ id: archivedConnectionId }),
  server.datasets.updateDatasetAccess({ datasetId, mode: "hidden" }),
  server.recents.touchRecentItem({
    id: recentItemId,
    itemType: "node",
    itemId: nodeId,
    flowId,
    title: "t",
    timestamp,
  }),
  server.userPreferences.updateSettings({
    id: preferencesId,
    settings: {},
    isCreate: false,
    timestamp,
  }),
  server.userPreferences.updateSettings({ id: newId(), settings: {}, isCreate: true, timestamp }),
  server.setupGuide.markStep({ key: "setup-upload-csv-complete", completed: true }),
  metrics.saveMetric({ ...metric, metricId: newId(), versionId: newId(), isCreate: true }),
  metrics.saveMetric({ ...metric, metricId, versionId: newId(), isCreate: false }),
  metrics.updateMetricFields({ metricId, name: "m", timestamp }),
  metrics.archiveMetric({ metricId, timestamp }),
  metrics.unarchiveMetric({ metricId, timestamp }),
  notifications.markSubjectSeen({ subjectType: "agent", subjectId: agentId }),
  notifications.markRowSeen({ notificationId }),
  notifications.markRowUnread({ notificationId: seenId }),
  notifications.markAllSeen({}),
  workItems.closeWorkItem({ workItemId, outcome: "done" }),
  workItems.approveDocKeeperChatOverrideReview({ workItemId }),
  workItems.approveMetricProposalReview({ workItemId }),
  workItems.approveAgentEmailSendRequest({ workItemId }),
  workItems.rejectAgentEmailSendRequest({ workItemId }),
];
/**
 * Mutators that change no rows here. Calls are rolled back, so there are no favorites to change.
 */
const WRITE_NOTHING = /^triggerRules|^workItems\.(approve|reject)|^favorites\.(remove|reorder)/;

const eligible = { status: "allowed" };
/**
 * Lists the new agent's id in both forms. `beforeAll` creates the other organisation's agent with
 * this context, and a later attempt with the foreign id is not turned away merely for lack of an
 * eligibility entry.
 */
const ctx: MutatorContext = {
  ...ADMIN,
  projectHomeCustomizationEnabled: true,
  runtimeEligibility: { agentCreate: { [newAgentId]: eligible, [theirs(newAgentId)]: eligible } },
};

/**
 * Two SQL queries on all tables: the first returns the rows that the current transaction has
 * written, the second counts all rows.
 */
let rowsWritten: string;
let rowCounts: string;
// The order matters: the calls need the stored rows, and the tests need the rows of both. Nothing
// here is rolled back, so this is the state that each attempt starts from.
beforeAll(async () => {
  for (const { table, row } of stored) {
    await db.insert(table, row);
    // The copy keeps the same columns with the ids swapped, so the other organisation's rows refer
    // to each other and not to the caller's.
    await db.insert(table, { ...theirs(row), organization_id: "theirs" });
  }
  // Gives the other organisation a row for each id that one of the calls is about to create.
  for (const call of CALLS.filter(
    ({ mutator }) => !/archive|restore|delete|remove|cancel|close|mark/i.test(mutator.mutatorName),
  )) {
    // The mutators left out by name would archive, delete or otherwise change the state of the
    // other organisation's rows, which the tests need intact as targets.
    await db.run({ ...call, args: theirs(call.args) }, { ...ctx, orgId: "theirs" });
  }
  const tables = await db.rows("select tablename from pg_tables where schemaname = 'public'");
  // `xmin` is the transaction that wrote a row version, and its age is 0 for the current
  // transaction, below 0 for a later subtransaction and above 0 for earlier commits. Updated rows
  // are found as well as inserted ones, since an update writes a new row version. `to_jsonb` gives
  // the rows of different tables one type, which `union all` requires.
  rowsWritten = tables
    .map(
      ({ tablename }) =>
        `select '${tablename}' as "table", to_jsonb(t) as row from ${tablename} t where age(xmin) <= 0`,
    )
    .join(" union all ");
  // Deleted rows cannot show up in `rowsWritten`, so they are noticed by these counts. Each table
  // in the public schema must have an `organization_id` column, or the query fails.
  rowCounts = `select ${tables.map(({ tablename }) => `(select count(*) from ${tablename} where organization_id = 'theirs')`).join("+")} as theirs,
    ${tables.map(({ tablename }) => `(select count(*) from ${tablename})`).join("+")} as total`;
});

/** Returns what the call would write, or its error. The transaction is always rolled back. */
async function tryOut({ mutator, args }: Call, by = ctx) {
  // Thrown to force the rollback, and recognised by identity, so that a real error is never
  // mistaken for it.
  const undo = new Error();
  // Stays undefined if the mutator throws. Callers then fall back to the counts taken before the
  // call.
  let outcome:
    | { written: { table: string; row: Record<string, unknown> }[]; theirs: string; total: string }
    | undefined;
  const error = await db.provider
    .transaction(async (tx) => {
      await mutator.fn({ tx, args, ctx: by });
      // Both queries must run inside the transaction, before the rollback, because only there are
      // the uncommitted changes visible.
      const [counts] = await tx.dbTransaction.query(rowCounts, []);
      outcome = {
        ...(counts as any),
        written: [...(await tx.dbTransaction.query(rowsWritten, []))],
      };
      // Reached only when the mutator and both queries succeed. The `catch` below turns it into
      // "no error" and passes on other errors as a value.
      throw undo;
    })
    .catch((error: Error) => (error === undo ? undefined : error));
  return { outcome, error };
}

it("calls all 75 mutators, which have the same names in client and server", () => {
  // A registry holds namespaces, and these hold the mutators. Entries without a `mutatorName`
  // yield an empty list, which `flatMap` drops.
  const namesOf = (registry: object) =>
    Object.values(registry)
      .flatMap((namespace) =>
        Object.values<any>(namespace).flatMap((leaf): string | [] => leaf?.mutatorName ?? []),
      )
      .toSorted();
  const names = Object.values(mutatorNames).toSorted();
  // The fixed number makes adding or removing a mutator a deliberate change, even when both
  // registries agree.
  expect(names).toHaveLength(75);
  expect(namesOf(clientMutatorRegistry)).toEqual(names);
  expect(namesOf(server)).toEqual(names);
  // Compared as sets, because several mutators are called more than once.
  expect(new Set(CALLS.map(({ mutator }) => mutator.mutatorName))).toEqual(new Set(names));
});

it("runs every mutator in a client", async () => {
  // One client serves all calls and nothing is undone between them, so later calls see the local
  // changes of earlier ones.
  const client = offlineClient(ADMIN);
  for (const { mutator, args } of CALLS) {
    // `CALLS` is built from the server's mutators, so the client's counterpart is looked up by
    // name and given the same arguments.
    const call = mustGetMutator(clientMutatorRegistry, mutator.mutatorName)(args);
    // Waits only for the local result. The `server` promise would need a connection.
    const result = await client.mutate(call).client;
    // The name is part of both sides so that a failure shows which mutator caused it.
    expect([mutator.mutatorName, result]).toEqual([mutator.mutatorName, { type: "success" }]);
  }
});

it.each(CALLS.map((call) => [call.mutator.mutatorName, call] as const))(
  "%s changes no organisation's rows for a caller without an organisation",
  async (_name, call) => {
    const [before] = await db.rows(rowCounts);
    const nowhere = { ...ctx, orgId: null } as unknown as MutatorContext;
    const { outcome } = await tryOut(call, nowhere);
    // The call may fail or do nothing, but it must not delete rows. After an error there is no
    // outcome, and the old total is compared with itself.
    expect(Number(outcome?.total ?? before.total)).toBeGreaterThanOrEqual(Number(before.total));
    for (const { table, row } of outcome?.written ?? []) {
      // Any row written must lack an organisation too. A changed row of an existing organisation
      // would show that organisation's id here.
      expect({ table, ...row }).toMatchObject({ table, organization_id: null });
    }
  },
);

describe("mutators with an id of another organisation", () => {
  it.each(CALLS.map((call) => [call.mutator.mutatorName, call] as const))(
    "%s cannot reach another organisation's rows",
    async (name, call) => {
      // Stays valid for the whole test, because each attempt below is rolled back.
      const [before] = await db.rows(rowCounts);
      // The unchanged call must succeed first. Otherwise the attempts with foreign ids could fail
      // for an unrelated reason and prove nothing.
      const honest = await tryOut(call);
      expect(honest.error).toBeUndefined();
      // A call that only deletes leaves no written rows, but it changes the total.
      const hasWritten =
        honest.outcome!.written.length > 0 || honest.outcome!.total !== before.total;
      // Checks both directions: a call expected to write must do so, and one listed in
      // `WRITE_NOTHING` must not. An entry that no longer fits therefore fails here.
      expect(hasWritten).toBe(!WRITE_NOTHING.test(name));

      const text = JSON.stringify(call.args);
      // The prefix and 28 more characters make up a 36-character UUID. Searching the JSON text
      // also finds ids inside longer strings, such as the SQL of `executeNode`.
      for (const { 0: id, index } of text.matchAll(new RegExp(`${MINE}[-0-9]{28}`, "g"))) {
        // PostgreSQL also accepts a UUID without dashes. The ids of messages are texts, so this
        // form is not tried for them.
        for (const foreign of [
          theirs(id),
          ...(/Leaf|createAgent/.test(name) ? [] : [theirs(id).replaceAll("-", "")]),
        ]) {
          // Cuts at the position of the match instead of replacing by value, so exactly one
          // occurrence becomes foreign and the other ids stay valid. A missing check on a single
          // argument is then not hidden by a check on another.
          const args = JSON.parse(text.slice(0, index) + foreign + text.slice(index + id.length));
          // The error is ignored, since rejecting the call and leaving foreign rows alone are both
          // acceptable.
          const { outcome } = await tryOut({ ...call, args });
          // Catches rows added to or deleted from the other organisation. Updates leave the count
          // unchanged and are caught by the check of the written rows.
          expect(outcome?.theirs ?? before.theirs).toBe(before.theirs);
          for (const { table, row } of outcome?.written ?? []) {
            expect({ table, ...row }).toMatchObject({ table, organization_id: "mine" });
            // Leaves out two places where a foreign id is allowed: a report's content, and the
            // row's own id. In a text column, a foreign id without dashes is simply a new id.
            const links = {
              ...row,
              ...(table === "report_versions" && { content: null }),
              id: null,
            };
            // Catches a row of the caller's own organisation that links to a foreign item. Looking
            // for the prefix alone works with and without dashes, because it ends before the first
            // dash.
            expect(`${table}: ${JSON.stringify(links)}`).not.toContain(THEIRS);
          }
        }
      }
    },
  );
});
