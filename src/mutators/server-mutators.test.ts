/**
 * Tests what the server's mutators do in addition to storing their arguments. Mutators with more
 * logic have test files of their own.
 */
import { randomUUID } from "node:crypto";
import { describe, expect, it } from "vitest";
import type { CreateAgentArgs } from "./agents/create-agent.ts";
import { databaseForFile, failuresOf, storeNode, timestamp } from "./testing/fixtures.ts";
import { COLLEAGUE, ME, server } from "./testing/test-database.ts";

/**
 * The tests below share this database, so their rows need random ids or fixed ids that no other
 * test uses. It is awaited at the top level because the metrics group inserts rows while the tests
 * are still being collected.
 */
const db = await databaseForFile();
const { agents, metrics, projects, reports, notifications, workItems } = server;

describe("agents", () => {
  const message = (role: string) => ({ id: randomUUID(), role, parts: [{ type: "text" }] });
  // Runs `createAgent` with valid arguments, changed by `change`, and returns the stored row. By
  // default the server allows the agent and has made no review decision. A `decision` of null
  // means that the server made no runtime decision at all.
  function create(
    change: Partial<typeof CreateAgentArgs.Type>,
    decision: object | null = {},
    review?: string,
  ) {
    const args = {
      id: randomUUID(),
      title: "t",
      status: "pending",
      mode: "generate",
      messages: [message("user")],
      metadata: {},
      timestamp,
      ...change,
    } as const;
    // The decisions are looked up by the id of the agent, so they are built after `args`.
    // `decision` is spread last, which lets a test replace the status "allowed".
    const ctx = {
      ...ME,
      runtimeEligibility: {
        agentCreate: decision ? { [args.id]: { status: "allowed", ...decision } } : {},
      },
      automationCompletionReview: { agentCreate: review ? { [args.id]: review } : {} },
    };
    return db.run(agents.createAgent(args), ctx).then(() => db.row("agents", args.id));
  }

  it("links a new chat's messages, and lets the server choose runtime and review", async () => {
    // The user's message stands between two others, so the active turn, which is the user's
    // message, differs from both the first message and the last one, which is the current leaf.
    const messages = [message("assistant"), message("user"), message("assistant")] as const;
    // The caller claims both values that the server decides. `own` is an ordinary key, which must
    // survive.
    const metadata = { runtime: "forged", automationCompletionReview: { mode: "forged" }, own: 1 };
    const agent = await create(
      { messages, metadata, agentType: "cli-agent" },
      { effectiveRuntime: "local-agent" },
      "repair",
    );
    expect(agent).toMatchObject({
      active_turn_id: messages[1].id,
      current_leaf_message_id: messages[2].id,
      visibility: "unlisted",
    });
    expect(agent.metadata).toEqual({
      own: 1,
      runtime: "local-agent",
      automationCompletionReview: { mode: "repair" },
    });
    // In the order of their ordinals, the first message has no parent and the others have the
    // message before them.
    const stored = await db.rows(
      "select parent_message_id from agent_messages where agent_id = $1 order by ordinal",
      agent.id,
    );
    expect(stored.map((row) => row.parent_message_id)).toEqual([
      null,
      messages[0].id,
      messages[1].id,
    ]);
    // Here the server allows the agent but names no runtime and no review. The claimed values are
    // still removed, not stored for lack of better ones.
    expect((await create({ metadata })).metadata).toEqual({ own: 1 });
  });

  it("refuses a new chat with a used id, no user message or no server approval", async () => {
    // The id is taken by another user's chat, so the refusal does not depend on owning the
    // existing row.
    const id = await db.insert("agents", { user_id: "colleague" });
    await expect(create({ id })).rejects.toThrow(`The id ${id} is already in use`);
    await expect(create({ messages: [message("assistant")] })).rejects.toThrow(
      "activeTurnId is required when createAgent has no user message id",
    );
    // A missing decision refuses the chat with a reason of its own, different from the decision
    // "blocked" in the next case.
    await expect(create({}, null)).rejects.toMatchObject({ reason: "runtime_policy_unavailable" });
    await expect(create({}, { status: "blocked", reason: "plan" })).rejects.toThrow(
      "Runtime eligibility blocked createAgent: plan",
    );
    // A chat with this run source also needs a review decision, which `create` leaves out unless
    // it is given one.
    await expect(create({ automationRunSource: "manual_test" })).rejects.toThrow(
      "Missing automation completion review decision",
    );
  });

  it("archives, restores and deletes a chat with its recent items and subagents", async () => {
    const agentId = await db.insert("agents", { user_id: "me", status: "completed" });
    // The grandchild hangs on a child of the chat, so the deletion below has to follow more than
    // one level of parents.
    const grandchild = await db.insert("agents", {
      parent_agent_id: await db.insert("agents", { parent_agent_id: agentId }),
    });
    // An unrelated chat, which shows that the mutators reach no further than the family of the
    // given one.
    const bystander = await db.insert("agents");
    for (const id of [agentId, grandchild, bystander]) {
      await db.insert("recent_items", { id, type: "agent", item_id: id });
    }
    await db.run(agents.archiveAgent({ agentId, recentItemId: agentId, timestamp }));
    expect(await db.row("recent_items", agentId)).toMatchObject({ status: "archived" });
    await db.run(agents.restoreAgent({ agentId, timestamp }));
    expect(await db.row("agents", agentId)).toMatchObject({
      status: "completed",
      pre_archive_status: null,
      archived_at: null,
    });
    // `restoreAgent` is not told the id of the recent item, yet its status is cleared too.
    expect(await db.row("recent_items", agentId)).toMatchObject({ status: null });

    // Names the recent item of another chat. The last check of this test finds that item with the
    // status null, so the mismatched id had no effect on it.
    await db.run(agents.archiveAgent({ agentId, recentItemId: bystander, timestamp }));
    await db.run(agents.deleteAgent({ agentId }));
    const ids = [agentId, grandchild, bystander];
    // The chat and its grandchild are gone, and the unrelated chat remains.
    expect(await db.rows("select id from agents where id = any($1)", ids)).toEqual([
      { id: bystander },
    ]);
    expect(await db.rows("select id, status from recent_items where id = any($1)", ids)).toEqual([
      { id: bystander, status: null },
    ]);
  });
});

// The group is asynchronous so that its connection and node exist before its tests are defined.
// The runner awaits it during collection.
describe("metrics", async () => {
  const connectionId = await db.insert("analytical_database_configs");
  const { nodeId } = await storeNode(db, {
    kind: "warehouse_query",
    analyticalDatabaseConfigId: connectionId,
  });
  const config = {
    version: "v2",
    entityColumn: null,
    timeColumn: "day",
    valueColumn: null,
    aggregation: "count",
    dimensions: [],
    denominatorColumn: null,
    source: { type: "query_node", nodeId },
  };
  // Saves with a new version id on every call. "claimed" is not the id of a connection: the tests
  // expect the server to take the connection from the source node instead. `change` is merged over
  // the valid configuration.
  const save = (metricId: string, isCreate: boolean, change = {}) =>
    db.run(
      metrics.saveMetric({
        metricId,
        isCreate,
        versionId: randomUUID(),
        name: "m",
        analyticalDatabaseConfigId: "claimed",
        config: { ...config, ...change },
        timestamp,
      }),
    );

  it("stores only some fields of the configuration, and the connection of its source", async () => {
    const metricId = randomUUID();
    // `previewNodeId` is not part of the stored configuration. The exact comparison of the content
    // below would fail if it were kept.
    await save(metricId, true, { previewNodeId: "dropped" });
    expect(await db.row("metrics", metricId)).toMatchObject({
      analytical_database_config_id: connectionId,
      tier: "tier_3",
      is_output: false,
    });
    expect(
      await db.rows("select content from metric_versions where metric_id = $1", metricId),
    ).toEqual([{ content: config }]);
    await expect(save(metricId, false, { timeColumn: "" })).rejects.toThrow(
      "Legacy metric save has an invalid authoring configuration",
    );
    // No node has the id "n", so there is no connection to take from it, and the save fails
    // instead of using the claimed one.
    await expect(
      save(metricId, false, { source: { type: "query_node", nodeId: "n" } }),
    ).rejects.toThrow("Legacy metric source has no analytical database config: n");
  });

  it("gives concurrent saves rising times, even if the stored time is in the future", async () => {
    const future = Date.UTC(2100, 0, 1);
    // The tier differs from the "tier_3" that a new metric gets, so the check at the end also
    // shows that saving an existing metric leaves its tier alone.
    const metricId = await db.insert("metrics", {
      tier: "tier_1",
      updated_at: new Date(timestamp),
    });
    // This version is far later than `timestamp`, so a save that simply stored its own time would
    // sort before it.
    await db.insert("metric_versions", { metric_id: metricId, created_at: new Date(future) });
    // All six saves carry the same timestamp and run at once, so different times can come only
    // from the server putting them in sequence.
    await Promise.all(Array.from({ length: 6 }, () => save(metricId, false)));
    const versions = await db.rows(
      "select created_at from metric_versions where metric_id = $1 order by 1",
      metricId,
    );
    // The 0 is the version inserted above. The six saves follow it, each one millisecond after the
    // one before.
    expect(versions.map((version) => version.created_at - future)).toEqual([0, 1, 2, 3, 4, 5, 6]);
    // Archiving continues the same sequence: after the saves at 1 to 6 milliseconds past `future`,
    // it is stored at 7, although its own timestamp is much earlier.
    await db.run(metrics.archiveMetric({ metricId, timestamp }));
    expect(await db.row("metrics", metricId)).toMatchObject({
      tier: "tier_1",
      archived: true,
      updated_at: new Date(future + 7),
    });
  });
});

it("restores a report to its earlier status, or to a draft if that status is unknown", async () => {
  // The second report is inserted as archived without a recorded earlier status. The first one is
  // archived by the mutator below, which has the chance to record "published".
  const [published, unknown] = [
    await db.insert("reports", { created_by: "me", status: "published" }),
    await db.insert("reports", { created_by: "me", status: "archived" }),
  ];
  await db.run(reports.archiveReport({ reportId: published, timestamp }));
  for (const [reportId, status] of [
    [published, "published"],
    [unknown, "draft"],
  ] as const) {
    await db.run(reports.restoreReport({ reportId, timestamp }));
    expect(await db.row("reports", reportId)).toMatchObject({
      status,
      pre_archive_status: null,
      archived_at: null,
    });
  }
});

it("replaces a project's members with one row for each user but the creator", async () => {
  const projectId = await db.insert("projects", { created_by: "me" });
  // This member is in neither list that the call passes. The row must go all the same, so the
  // server cannot be relying on `previousMemberIds`, which is empty here.
  await db.insert("project_user_access", { project_id: projectId, user_id: "former" });
  // Of the two rows for "twice", the later one is kept, at index 2. The row for "me" is dropped
  // because that user created the project.
  const members = ["twice", "me", "twice"].map((memberUserId) => ({
    id: randomUUID(),
    memberUserId,
  }));
  await db.run(
    projects.updateShareSettings({
      projectId,
      shareScope: "private",
      previousMemberIds: [],
      members,
      timestamp,
    }),
  );
  expect(
    await db.rows("select id from project_user_access where project_id = $1", projectId),
  ).toEqual([{ id: members[2]!.id }]);
  // Changing the share settings leaves the project's update time as it was.
  expect(await db.row("projects", projectId)).toMatchObject({
    share_scope: "private",
    updated_at: null,
  });
});

it("links a report under its stored title, not under the caller's", async () => {
  const link = {
    id: randomUUID(),
    projectId: await db.insert("projects"),
    contextItemId: await db.insert("reports", { created_by: "me", title: "Real" }),
  };
  await db.run(
    projects.addContextLink({
      ...link,
      contextItemType: "report",
      contextItemTitle: "Claimed",
      timestamp,
    }),
  );
  // `report_id` is filled in from the context item's id, which the caller gives together with the
  // type "report".
  expect(await db.row("project_context_links", link.id)).toMatchObject({
    context_item_title: "Real",
    report_id: link.contextItemId,
  });
});

it("never changes a subscription's target, and keeps a deleted subscription's row", async () => {
  const [flowId, otherFlow] = [await db.insert("flows"), await db.insert("flows")];
  await db.run(server.autorefresh.upsertSubscription({ flowId, intervalSeconds: 3600, timestamp }));
  const [{ id: subscriptionId }] = await db.rows(
    "select id from autorefresh_subscriptions where target_id = $1",
    flowId,
  );
  // Names the existing subscription but another flow. The call succeeds, and the check below finds
  // the first flow still in place.
  await db.run(
    server.autorefresh.upsertSubscription({
      subscriptionId,
      flowId: otherFlow,
      intervalSeconds: 60,
      timestamp,
    }),
  );
  // The next run is due at the time of the call itself, not one interval after it.
  expect(await db.row("autorefresh_subscriptions", subscriptionId)).toMatchObject({
    target_kind: "flow",
    flow_id: flowId,
    next_due_at: new Date(timestamp),
    dep_timeout_seconds: 7200,
  });
  await db.run(
    server.autorefresh.deleteSubscription({ subscriptionId, targetKind: "flow", timestamp }),
  );
  // Deleting clears the schedule and the due time, so the row stays but has no next run, and the
  // time of the deletion becomes the failure baseline.
  expect(await db.row("autorefresh_subscriptions", subscriptionId)).toMatchObject({
    schedule_config: null,
    next_due_at: null,
    failure_baseline_at: new Date(timestamp),
  });
});

// Each case pairs a connection with the access that its dataset should inherit. The two Snowflake
// cases differ only in the policy: it excludes the schema "raw", and the dataset is named "raw.t",
// so it becomes hidden.
it.each([
  [{ type: "local", type_config: { source: "dcp" } }, "hidden"],
  [{ type: "snowflake" }, "public"],
  [{ type: "snowflake", visibility_policy: { schema: { excludes: ["raw"] } } }, "hidden"],
])(
  "a dataset of the connection %j inherits the access %s, and this is logged once",
  async (connection, visibility) => {
    const database_config_id = await db.insert("analytical_database_configs", connection);
    // The dataset starts with an explicit public override. In the case that inherits "public", the
    // access stays equal and just the override is cleared, and this too must be logged.
    const datasetId = await db.insert("datasets", {
      dataset_name: "raw.t",
      access: "public",
      access_override: "public",
      database_config_id,
    });
    await db.run(server.datasets.updateDatasetAccess({ datasetId, mode: "inherit" }));
    // The repeated call finds nothing left to change and must add no second event.
    await db.run(server.datasets.updateDatasetAccess({ datasetId, mode: "inherit" }));
    expect(await db.row("datasets", datasetId)).toMatchObject({
      access: visibility,
      access_override: null,
    });
    // The exact comparison with a list of one event is what shows that the second call logged
    // nothing. The id is random, so only its form is checked.
    expect(
      await db.rows("select id, payload from activity_events where subject_id = $1", datasetId),
    ).toEqual([
      {
        id: expect.stringMatching(/^ae_[\w-]{21}$/),
        payload: { datasetId, datasetName: "raw.t", previousVisibility: "public", visibility },
      },
    ]);
  },
);

it("does not change a colleague's recent items and notifications", async () => {
  await db.insert("recent_items", { id: "recent", user_id: "me", title: "Mine" });
  await db.insert("notification_items", { id: "note", recipient_user_id: "me", status: "unseen" });
  // Uses the id of an item that belongs to the other user. This call and the two after it do not
  // fail. They just have to leave both rows as they are.
  await db.run(
    server.recents.touchRecentItem({
      id: "recent",
      itemType: "query",
      itemId: "q",
      title: "Taken",
      timestamp,
    }),
    COLLEAGUE,
  );
  await db.run(notifications.markRowSeen({ notificationId: "note" }), COLLEAGUE);
  await db.run(notifications.markAllSeen({}), COLLEAGUE);
  expect(await db.row("recent_items", "recent")).toMatchObject({ user_id: "me", title: "Mine" });
  expect(await db.row("notification_items", "note")).toMatchObject({ status: "unseen" });

  // From here on the owner acts, for whom the same mutators do take effect.
  await db.run(notifications.markAllSeen({}));
  const seen = await db.row("notification_items", "note");
  await db.run(notifications.markRowSeen({ notificationId: "note" }));
  // Marking as unread sets the status back but keeps a time in `seen_at`. Spreading `seen`
  // requires the other columns to be unchanged.
  await db.run(notifications.markRowUnread({ notificationId: "note" }));
  expect(await db.row("notification_items", "note")).toEqual({
    ...seen,
    seen_at: expect.any(Date),
    status: "unseen",
  });
});

it("closes a task once, for its assignee or creator, but never as an approval", async () => {
  // The task has no assignee, so the user may close it as its creator, while the colleague is
  // neither of the two.
  const workItemId = await db.insert("work_items", {
    id: "task",
    kind: "metric.proposal_review",
    state: "open",
    created_by_principal_type: "user",
    created_by_principal_id: "me",
  });
  const close = (outcome: string, ctx = ME) =>
    db.run(workItems.closeWorkItem({ workItemId, outcome }), ctx);
  // Approval has a mutator of its own, which the message names, so it is refused here even for the
  // creator.
  await expect(close("approved")).rejects.toThrow(
    "refuses outcome='approved' for kind='metric.proposal_review'; use workItems.approveMetricProposalReview",
  );
  await expect(close("rejected", COLLEAGUE)).rejects.toThrow(
    "You can only close a task you were assigned or created yourself.",
  );
  // Four attempts start together, two for each outcome. One of them closes the task. The attempt
  // that repeats the winning outcome succeeds as well, so just the two with the other outcome
  // fail.
  const failures = await failuresOf(
    ["rejected", "dismissed", "rejected", "dismissed"].map((outcome) => close(outcome)),
  );
  // Which outcome wins is not fixed, so the expected message is built from the stored row.
  const { outcome, closed_by_principal_id } = await db.row("work_items", workItemId);
  expect(failures).toEqual(Array(2).fill(`This task was already closed as '${outcome}'.`));
  expect(closed_by_principal_id).toBe("me");
});
