/*
 * Runs server mutators against one database that all tests here share, and checks what their
 * guards refuse, allow and record. Small helpers store a row and return its id, others turn an id
 * into a mutator call, and db.run executes that call as a chosen user. The first group is a table
 * of refusals, each with its exact message and kind of error. The later tests cover access by
 * grant, the audit events of administrators, and concurrent changes of one row. Since nothing is
 * reset between tests, each relies on rows that it stored itself and looks them up by id.
 */
import { randomUUID } from "node:crypto";
import { describe, expect, it } from "vitest";
import type { MutatorContext } from "../../shared/mutator-environment.ts";
import { databaseForFile, denied, failuresOf, storeNode, timestamp } from "../testing/fixtures.ts";
import { ADMIN, COLLEAGUE, type Call, ME, server } from "../testing/test-database.ts";

const db = await databaseForFile();
const { reports, projects, agents, admin, agentPresets, autorefresh } = server;

/**
 * Named like the column, so that it can go into the inserted rows as a shorthand property. The
 * same holds for the next constant.
 */
const created_by = ME.userId;
/**
 * The rows take a Date here, whereas the mutators take the same moment as the plain timestamp.
 */
const archived_at = new Date(timestamp);
/** An administrator who may not change data. */
const READER = { ...ADMIN, permissions: ["org:admin:manage"] };
/**
 * Resolves to the new row's id. ME owns the report unless the given columns, which are spread
 * last, say otherwise.
 */
const report = (columns = {}) => db.insert("reports", { created_by, ...columns });
const project = (columns = {}) => db.insert("projects", { created_by, ...columns });
/**
 * Chats keep their owner in user_id, not in created_by as reports and projects do.
 */
const chat = (columns = {}) => db.insert("agents", { user_id: ME.userId, ...columns });
/**
 * Has no owner by default. Cases about ownership must pass user_id, and the other deletion cases
 * depend on its absence to get past the owner check.
 */
const connection = (columns = {}) => db.insert("analytical_database_configs", columns);
/**
 * The spread comes last, so a case can replace the custom category. With "system", even the
 * creator may not delete the preset.
 */
const preset = (columns = {}) =>
  db.insert("agent_presets", { created_by, category: "custom", ...columns });
/**
 * This and the following helpers only build the call. The user comes later, as the context given
 * to db.run, so one helper serves owners, colleagues and administrators alike.
 */
const archiveReport = (reportId: string) => reports.archiveReport({ reportId, timestamp });
/**
 * Needs the right to edit, so it fails for users who may only view the report. Refreshing a report
 * is the counterpart that a viewer may do.
 */
const renameReport = (reportId: string) =>
  reports.updateReport({ reportId, title: "t", timestamp });
const archiveProject = (projectId: string) => projects.archiveProject({ projectId });
const archiveChat = (agentId: string) =>
  agents.archiveAgent({ agentId, recentItemId: "", timestamp });
const deleteChat = (agentId: string) => agents.deleteAgent({ agentId });
const archiveConnection = (id: string) => admin.archiveAnalyticalDatabaseConfig({ id, timestamp });
/**
 * Succeeds only for a connection that is already archived, which is why several cases store one
 * with archived_at.
 */
const deleteConnection = (id: string) => admin.deleteAnalyticalDatabaseConfig({ id });
const deletePreset = (id: string) => agentPresets.deletePreset({ id, timestamp });
const removeLink = (id: string) => projects.removeContextLink({ id });
/**
 * Filters by the subject's id alone, not by type or event, so an empty result means that nothing
 * at all was recorded about this row.
 */
const auditOf = (id: string) => db.rows("select * from activity_events where subject_id = $1", id);

// The callback is async because the table below awaits its rows while the tests are being
// collected. All rows therefore exist before the first case runs.
describe("refusals", async () => {
  // Several cases share this project. That works because each of them expects a refusal, so the
  // project stays unarchived and owned by ME throughout.
  const projectId = await project();
  // Used with two contexts. Without the customization flag the refusal comes before the artifact
  // is looked up, so a random id will do. With the flag, an artifact stored without a version is
  // refused.
  const setHome = (homeArtifactId: string) =>
    projects.setProjectHome({ projectId, homeArtifactId, timestamp });
  // The links hang on the shared project, which COLLEAGUE can see. The visibility check therefore
  // passes, and the refusal comes from the checks of the link's report.
  const link = (columns: object) =>
    db.insert("project_context_links", { project_id: projectId, ...columns });
  // Archived and without an owner, so that a deletion gets past those two checks and fails only
  // because the metric below still refers to the connection.
  const usedConnection = await connection({ archived_at });
  await db.insert("metrics", { analytical_database_config_id: usedConnection });
  const subscription = (columns: object) => db.insert("autorefresh_subscriptions", columns);
  // The request names a flow every time, so the different messages of these cases come from the
  // stored columns. For example, a subscription stored with only a report_id is refused by the
  // report's guard.
  const unsubscribe = (subscriptionId: string) =>
    autorefresh.deleteSubscription({ subscriptionId, targetKind: "flow", timestamp });
  // Private as a node, so that its id alone must lead to a refusal, in the usual notation as well
  // as in braces.
  const privateNode = (await storeNode(db, { kind: "local_query" }, { is_private: true })).nodeId;
  // Not private itself. One case adds a private version to it, so that refusal can only come from
  // the check of the version.
  const openNode = (await storeNode(db, { kind: "local_query" })).nodeId;
  // Shared by three cases, because a private node and a private version are refused with the same
  // text.
  const PRIVATE = "Private nodes cannot be mutated through this mutation";

  // The last column says whether the error details report a missing authorization.
  it.each<[string, MutatorContext, string, (id: string) => Call, boolean]>([
    ["Report access denied", COLLEAGUE, await report(), renameReport, true],
    ["Report access denied", ME, "no-uuid", renameReport, true],
    [
      "Report access denied",
      COLLEAGUE,
      await report({ share_scope: "private" }),
      (reportId) => reports.refreshReport({ reportId, timestamp }),
      true,
    ],
    [
      "Report access denied",
      COLLEAGUE,
      await report(),
      (reportId) => projects.setReportProject({ reportId, projectId, timestamp }),
      true,
    ],
    [
      "Report access denied",
      COLLEAGUE,
      await report({ share_scope: "private" }),
      (itemId) =>
        server.recents.touchRecentItem({
          id: randomUUID(),
          itemType: "report",
          itemId,
          title: "t",
          timestamp,
        }),
      true,
    ],
    [
      "Report <id> was not found in this workspace",
      ME,
      await report({ organization_id: "theirs" }),
      archiveReport,
      true,
    ],
    [
      "Only the person who owns this report, or a workspace admin, can archive it.",
      COLLEAGUE,
      await report({ org_access: "edit" }),
      archiveReport,
      true,
    ],
    [
      "You do not have permission to archive reports in this workspace.",
      READER,
      await report(),
      archiveReport,
      true,
    ],
    [
      "This report is already archived.",
      ADMIN,
      await report({ status: "archived" }),
      archiveReport,
      true,
    ],
    [
      "Only the person who created this project, or a workspace admin, can archive it.",
      COLLEAGUE,
      projectId,
      archiveProject,
      true,
    ],
    [
      "Only the person who created this project, or a workspace admin, can reorder it.",
      COLLEAGUE,
      projectId,
      (projectId) => projects.reorderProjects({ orderedProjects: [{ projectId, sortOrder: 1 }] }),
      true,
    ],
    [
      "Archive this project before deleting it permanently.",
      ME,
      projectId,
      (projectId) => projects.deleteProject({ projectId }),
      true,
    ],
    [
      "Project <id>: insufficient access",
      COLLEAGUE,
      await project({ share_scope: "private" }),
      (projectId) =>
        agentPresets.createPreset({
          id: randomUUID(),
          name: "p",
          config: {},
          projectId,
          timestamp,
        }),
      true,
    ],
    ["Project Home customization is not available.", ME, randomUUID(), setHome, true],
    [
      "Choose an available K-app with workspace access.",
      { ...ME, projectHomeCustomizationEnabled: true },
      await db.insert("artifacts"),
      setHome,
      true,
    ],
    ["Project context link <id>: insufficient access", ME, randomUUID(), removeLink, true],
    [
      "Project context link <id>: report target mismatch",
      ME,
      await link({ context_item_type: "report", context_item_id: "a", report_id: randomUUID() }),
      removeLink,
      false,
    ],
    [
      "Project context link <id>: invalid report target",
      ME,
      await link({ context_item_type: "file", report_id: randomUUID() }),
      removeLink,
      false,
    ],
    [
      "Report access denied",
      COLLEAGUE,
      await link({ context_item_type: "report", context_item_id: await report() }),
      removeLink,
      true,
    ],
    [
      "Agent <id>: insufficient access (view)",
      COLLEAGUE,
      await chat(),
      (agentId) => agents.setAgentLeaf({ agentId, leafMessageId: "m", timestamp }),
      true,
    ],
    [
      "Agent <id>: insufficient access (none)",
      COLLEAGUE,
      await chat({ share_scope: "private" }),
      (agentId) => projects.setAgentProject({ agentId, projectId, timestamp }),
      true,
    ],
    ["Agent <id> not found", ME, randomUUID(), archiveChat, true],
    ["Archive this chat before deleting it permanently.", ME, await chat(), deleteChat, true],
    ["Agent preset <id>: insufficient access", COLLEAGUE, await preset(), deletePreset, true],
    [
      "Agent preset <id>: insufficient access",
      ME,
      await preset({ category: "system" }),
      deletePreset,
      true,
    ],
    [
      "Agent preset <id>: cross-organization access",
      ME,
      await preset({ organization_id: "theirs" }),
      deletePreset,
      false,
    ],
    [
      "You do not have permission to perform this action",
      ME,
      await connection(),
      archiveConnection,
      true,
    ],
    [
      "You do not have permission to change data in this workspace",
      READER,
      await connection(),
      archiveConnection,
      true,
    ],
    ["Database configuration not found", ADMIN, randomUUID(), archiveConnection, false],
    [
      "Cannot archive the default database. Set another database as default first.",
      ADMIN,
      await connection({ is_default: true, user_id: "me" }),
      archiveConnection,
      false,
    ],
    [
      "Only the owner can delete this database configuration",
      ADMIN,
      await connection({ archived_at, user_id: "me" }),
      deleteConnection,
      true,
    ],
    [
      "Database must be archived before it can be deleted",
      ADMIN,
      await connection(),
      deleteConnection,
      false,
    ],
    [
      "Cannot delete: this database is still referenced by queries or metrics. Remove those first.",
      ADMIN,
      usedConnection,
      deleteConnection,
      false,
    ],
    [
      "User preferences <id>: insufficient access",
      COLLEAGUE,
      await db.insert("user_preferences", { id: "p", user_id: "me" }),
      (id) =>
        server.userPreferences.updateSettings({ id, settings: {}, isCreate: false, timestamp }),
      true,
    ],
    [
      "Visualization version <id>: insufficient access",
      COLLEAGUE,
      await db.insert("dag_visualization_versions", { created_by }),
      (existingVersionId) =>
        server.flows.updateVisualizationSettings({
          visualizationId: "v",
          existingVersionId,
          marks: [],
          vizSpec: {},
          dataBindings: [],
          versionOrdinal: 1,
          timestamp,
        }),
      true,
    ],
    [
      "Metric <id> not found",
      ME,
      randomUUID(),
      (metricId) => server.metrics.archiveMetric({ metricId, timestamp }),
      false,
    ],
    [
      "Email activity dataset refresh is managed by the system scheduler.",
      ME,
      await db.insert("managed_datasets", { id: randomUUID(), source_kind: "internal_system" }),
      (targetId) =>
        autorefresh.upsertSubscription({ targetKind: "managed_dataset", targetId, timestamp }),
      true,
    ],
    [
      "Autorefresh subscriptions require a target",
      ME,
      "",
      (flowId) => autorefresh.upsertSubscription({ flowId, timestamp }),
      false,
    ],
    [
      "Autorefresh subscriptions require exactly one target",
      ME,
      "a",
      (id) => autorefresh.upsertSubscription({ flowId: id, reportId: id, timestamp }),
      false,
    ],
    [
      "Autorefresh targetKind and targetId must be provided together",
      ME,
      "a",
      (targetId) => autorefresh.upsertSubscription({ subscriptionId: "s", targetId, timestamp }),
      false,
    ],
    [
      "Autorefresh target identity does not match legacy target columns",
      ME,
      "a",
      (id) =>
        autorefresh.upsertSubscription({
          targetKind: "report",
          targetId: id,
          flowId: id,
          timestamp,
        }),
      false,
    ],
    [
      "Autorefresh subscription has no persisted target",
      ME,
      await subscription({}),
      unsubscribe,
      false,
    ],
    [
      "Autorefresh subscription has an invalid persisted target",
      ME,
      await subscription({ target_kind: "sheet", target_id: "a" }),
      unsubscribe,
      false,
    ],
    [
      "Autorefresh subscription target columns do not match",
      ME,
      await subscription({ target_kind: "flow", target_id: "a", flow_id: randomUUID() }),
      unsubscribe,
      false,
    ],
    [
      "Report access denied",
      COLLEAGUE,
      await subscription({ report_id: await report() }),
      unsubscribe,
      true,
    ],
    [
      PRIVATE,
      ME,
      await db.insert("node_versions", { node_id: openNode, is_private: true }),
      (versionId) =>
        server.flows.executeNode({ nodeId: openNode, versionId, runId: randomUUID(), timestamp }),
      true,
    ],
    [
      PRIVATE,
      ME,
      privateNode,
      (nodeId) => server.nodes.updateNode({ nodeId, name: "n", timestamp }),
      true,
    ],
    [
      PRIVATE,
      ME,
      // another notation of the node's id, which PostgreSQL accepts too
      `{${privateNode.replaceAll("-", "")}}`,
      (nodeId) =>
        server.flows.deleteNodeCascade({
          nodeIds: [nodeId],
          visualizationIds: [],
          reportItemIds: [],
          reportNodeItemIds: [],
          timestamp,
        }),
      true,
    ],
  ])('refuses a change with the message "%s"', async (message, ctx, id, call, isDenial) => {
    // Turns a rejection into a value. If the call wrongly succeeds, its result lands here instead,
    // and the optional access below lets the comparison of messages fail even when that result is
    // undefined.
    const error: any = await db.run(call(id), ctx).catch((error) => error);
    // Compares the whole message, not a part of it. The placeholder becomes the case's id, so
    // "Agent <id> not found" must name the very chat that was asked for. Messages without a
    // placeholder stay as they are.
    expect(error?.message).toBe(message.replace("<id>", id));
    // Separates missing rights from other failures. A denial must carry the same reason as the
    // fixture's, while, for example, a mismatched report target of a context link must carry none.
    expect(error.details?.reason).toBe(isDenial ? denied("").reason : undefined);
    // A refused change must leave no audit event, not even when an administrator attempted it.
    expect(await auditOf(id)).toEqual([]);
  });
});

// Counterpart of the refusals above, where COLLEAGUE has no grant and fails to refresh a private
// report or to move a private chat into a project.
it("lets a user with a grant use a private report, project or chat", async () => {
  const share_scope = "private";
  const user_id = COLLEAGUE.userId;
  // ME owns all three rows, so COLLEAGUE's access can come only from the grants stored below.
  const [reportId, projectId, agentId] = [
    await report({ share_scope }),
    await project({ share_scope }),
    await chat({ share_scope }),
  ];
  // A view grant is enough for the refresh but not for the new title, so the test also proves that
  // the level of a grant counts.
  await db.insert("report_user_access", { report_id: reportId, user_id, access: "view" });
  // A project's grant is stored without a level here, because its mere existence makes the project
  // visible.
  await db.insert("project_user_access", { project_id: projectId, user_id });
  await db.insert("agent_user_access", { agent_id: agentId, user_id, access: "edit" });
  await db.run(reports.refreshReport({ reportId, timestamp }), COLLEAGUE);
  await expect(db.run(renameReport(reportId), COLLEAGUE)).rejects.toThrow("Report access denied");
  await db.run(projects.setAgentProject({ agentId, projectId, timestamp }), COLLEAGUE);
  // Reads the row back, since a call that does not fail could still have stored nothing.
  expect(await db.row("agents", agentId)).toMatchObject({ project_id: projectId });
});

// Each row gives the subject's type, the helper that stores it, the change, and the action and
// ordinary authority expected in the event. Projects appear twice because archiving and editing
// pass through different guards, which both have to record the override.
it.each([
  ["report", report, archiveReport, "reports.archiveReport", "report_owner"],
  ["project", project, archiveProject, "projects.archiveProject", "project_creator"],
  [
    "project",
    project,
    (projectId: string) => projects.updateProject({ projectId, timestamp }),
    "projects.updateProject",
    "project_creator",
  ],
  ["agent", chat, archiveChat, "agents.archiveAgent", "agent_owner"],
  [
    "analytical_database_config",
    () => connection({ user_id: "me" }),
    archiveConnection,
    "admin.archiveAnalyticalDatabaseConfig",
    "connection_owner",
  ],
])(
  "records an audit event when an administrator changes another user's %s, but not their own",
  async (subject_type, store, call, action, ordinaryAuthority) => {
    // Two rows are needed, because the first change archives most of these subjects, and archiving
    // one again would be refused.
    const [byMe, byAdmin] = [await store(), await store()];
    // Keeps the administrator's permissions but takes the owner's user id. Ownership alone then
    // allows the change, so no authority is overridden and no event may appear.
    await db.run(call(byMe), { ...ADMIN, userId: "me" });
    await db.run(call(byAdmin), ADMIN);
    expect(await auditOf(byMe)).toEqual([]);
    // Expects exactly one event, compared column by column. Its id is "ae_" plus a UUID without
    // hyphens: 36 characters less 4 hyphens leave the 32 hexadecimal digits of the pattern.
    expect(await auditOf(byAdmin)).toEqual([
      {
        id: expect.stringMatching(/^ae_[0-9a-f]{32}$/),
        organization_id: "mine",
        event_type: "admin.authority_overridden",
        actor_type: "user",
        actor_id: "admin",
        subject_type,
        subject_id: byAdmin,
        payload: {
          action,
          ordinaryAuthority,
          overrideAuthority: ADMIN.permissions,
          targetOwnerUserId: "me",
        },
      },
    ]);
  },
);

// The message is the one that the losing calls get. After an archive or a restore they find the
// row in its new state, but after a deletion they find no row, hence "not found". Both deletions
// start from archived rows, as deleting requires that.
it.each([
  ["This report is already archived.", report, archiveReport],
  [
    "This report is not archived.",
    () => report({ status: "archived" }),
    (reportId: string) => reports.restoreReport({ reportId, timestamp }),
  ],
  ["This project is already archived.", project, archiveProject],
  ["This chat is already archived.", chat, archiveChat],
  ["Agent <id> not found", () => chat({ archived_at }), deleteChat],
  ["Database configuration not found", () => connection({ archived_at }), deleteConnection],
])("accepts only one of several concurrent changes: %s", async (message, store, call) => {
  // All six calls aim at this one row. ADMIN runs them, so a missing right cannot be what stops
  // the losers.
  const id = await store();
  // All six calls are started before any is awaited, so they compete for the row instead of
  // running in turn.
  const failures = await failuresOf(Array.from({ length: 6 }, () => db.run(call(id), ADMIN)));
  // Five equal failures out of six calls mean that exactly one change was accepted. If two calls
  // passed the guard together, the list would be shorter.
  expect(failures).toEqual(Array(5).fill(message.replace("<id>", id)));
});
