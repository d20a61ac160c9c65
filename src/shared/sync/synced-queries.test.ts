import {
  type AnyCustomQuery,
  defineMutators,
  defineMutatorWithType,
  InputValidationError,
  mustGetQuery,
  type ReadonlyJSONObject,
  Zero,
} from "@rocicorp/zero";
import { asQueryInternals } from "@rocicorp/zero/bindings";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { syncedQueries } from "./synced-queries.ts";
import { type SyncedSchema, syncedSchema } from "./synced-schema.ts";
import { assertTenantQueryOrgFilter, type QueryContext } from "./tenant-query.ts";

type Rows = Readonly<Partial<Record<keyof SyncedSchema["tables"], readonly ReadonlyJSONObject[]>>>;

const ME: QueryContext = { userId: "me", orgId: "mine", permissions: [] };

const mutators = defineMutators({
  replaceRows: defineMutatorWithType<SyncedSchema>()<{ readonly old: Rows; readonly new: Rows }>(
    async ({ tx, args }) => {
      const tables = tx.mutate as unknown as Record<
        string,
        Record<"insert" | "delete", (row: ReadonlyJSONObject) => Promise<void>>
      >;
      for (const [table, rows] of Object.entries(args.old)) {
        await Promise.all(rows.map((row) => tables[table]!.delete(row)));
      }
      for (const [table, rows] of Object.entries(args.new)) {
        await Promise.all(rows.map((row) => tables[table]!.insert(row)));
      }
    },
  ),
});

// A sync client without a server. It also holds rows of other organisations, which a server would
// never send, so only the queries can keep these rows out of the results.
let client: Zero<any, any, any>;
let stored: Rows = {};

beforeAll(() => {
  client = new Zero({
    schema: syncedSchema,
    userID: ME.userId,
    cacheURL: null,
    kvStore: "mem",
    mutators,
    context: ME,
    logLevel: "error",
  });
});
afterAll(async () => {
  vi.spyOn(console, "error").mockReturnValue(); // the client logs writes that reached no server
  await client.close();
});

/** Replaces all stored rows. Rows without an organisation get that of the test's user. */
async function store(rows: Rows) {
  const owned = Object.fromEntries(
    Object.entries(rows).map(([table, list]) => [
      table,
      list.map((row) => ({ organizationId: ME.orgId, ...row })),
    ]),
  );
  await client.mutate(mutators.replaceRows({ old: stored, new: owned })).client;
  stored = owned;
}

/** Runs a query and returns the ids of its rows, in order. */
async function ids(name: string, args: ReadonlyJSONObject = {}, ctx = ME): Promise<unknown[]> {
  const result: unknown = await client.run(queryOf(name, args, ctx));
  return [result ?? []].flat().map((row) => (row as { id: unknown }).id);
}

function queryOf(name: string, args: ReadonlyJSONObject, ctx: QueryContext) {
  return (mustGetQuery(syncedQueries, name) as AnyCustomQuery).fn({ args, ctx });
}

describe("the organisation of a named query", () => {
  it("keeps other organisations out of results, related rows and existence tests", async () => {
    const link = { projectId: "p", contextItemType: "report" };
    await store({
      projects: [{ id: "p" }, { id: "q", organizationId: "other" }],
      reports: [
        { id: "r1", projectId: "p", status: "published" },
        { id: "r2", projectId: "p", status: "published", organizationId: "other" },
        { id: "r3", projectId: "q", status: "published", organizationId: "other" },
      ],
      projectContextLinks: [
        { id: "l1", ...link, reportId: "r1" },
        { id: "l2", ...link, reportId: "r2" },
        { id: "l3", ...link, reportId: "r3", projectId: "q", organizationId: "other" },
      ],
    });
    const project = (projectId: string, orgId: string) =>
      client.run(queryOf("projects.byId", { projectId }, { ...ME, orgId }));
    const mine = { id: "p", reports: [{ id: "r1" }], contextLinks: [{ id: "l1" }] };
    const others = { id: "q", reports: [{ id: "r3" }], contextLinks: [{ id: "l3" }] };
    expect(await project("p", "mine")).toMatchObject(mine);
    expect(await project("q", "other")).toMatchObject(others);
    expect(await project("p", "mine")).toMatchObject(mine);
    expect(await project("q", "mine")).toBeUndefined();
  });

  it("filters every table that a named query reads", () => {
    for (const name of queryNames()) {
      const query = queryOf(name, EVERY_ARGUMENT, ME);
      expect(() => assertTenantQueryOrgFilter(query, ME.orgId), `${name}`).not.toThrow();
    }
  });

  it("does not keep the filter of the organisation that ran the query before", () => {
    const differing = queryNames().filter((name) => {
      const tree = (orgId: string) =>
        JSON.stringify(asQueryInternals(queryOf(name, EVERY_ARGUMENT, { ...ME, orgId })).ast);
      const first = tree("org-1");
      return tree("org-2").replaceAll("org-2", "org-1") !== first || tree("org-1") !== first;
    });
    expect(differing).toEqual([]);
  });
});

it("rejects invalid arguments", async () => {
  const run = async (request: unknown) => client.run(request as never);
  const { reports, nodes } = syncedQueries;
  await expect(run(reports.feedForUser({ limit: 501 }))).resolves.toEqual([]);
  await expect(run(reports.feedForUser({ limit: 502 }))).rejects.toThrow(InputValidationError);
  await expect(run(reports.feedForUser({ limit: 0 }))).rejects.toThrow(InputValidationError);
  const nodeIds = Array.from({ length: 201 }, String);
  await expect(run(nodes.byIds({ nodeIds }))).rejects.toThrow(InputValidationError);
});

describe("the queries that the desktop keeps open", () => {
  it("finds all pending requests, and the last 50 canceled ones that were claimed", async () => {
    const canceled = Array.from({ length: 51 }, (_, index) => ({
      id: `c${index}`,
      status: "canceled",
      pickedUpAt: 1,
      updatedAt: index,
    }));
    await store({
      desktopQueryRequests: [
        ...canceled,
        { id: "unclaimed", status: "canceled", updatedAt: 99 },
        { id: "p1", status: "pending" },
        { id: "p2", status: "pending", requestedBy: "you", pickedUpAt: 1 },
        { id: "p3", status: "pending", organizationId: "other" },
      ],
    });
    expect(await ids("desktopQueryRequests.pendingForOrg")).toEqual(["p1", "p2"]);
    expect(await ids("desktopQueryRequests.recentCanceledForOrg")).toEqual(
      canceled
        .slice(1)
        .reverse()
        .map(({ id }) => id),
    );
  });

  it("finds the user's own agents that wait for a desktop, the oldest first", async () => {
    await store({
      agents: [
        { id: "new", userId: "me", status: "pending", createdAt: 2 },
        { id: "old", userId: "me", status: "pending", createdAt: 1, shareScope: "private" },
        { id: "running", userId: "me", status: "running", createdAt: 0 },
        { id: "yours", userId: "you", status: "pending", createdAt: 0 },
        { id: "elsewhere", userId: "me", status: "pending", organizationId: "other" },
      ],
    });
    expect(await ids("agents.pendingForLocalExecution")).toEqual(["old", "new"]);
  });
});

describe("sharing", () => {
  it("lets a member read own and shared chats, and private ones with an access row", async () => {
    await store({
      agents: [
        { id: "own", userId: "me", shareScope: "private" },
        { id: "shared", userId: "you", shareScope: "organization" },
        { id: "shared by default", userId: "you" },
        { id: "private", userId: "you", shareScope: "private" },
        { id: "granted", userId: "you", shareScope: "private" },
        { id: "granted elsewhere", userId: "you", shareScope: "private" },
      ].map((agent, createdAt) => ({ ...agent, createdAt })),
      agentUserAccess: [
        { id: "1", agentId: "granted", userId: "me", access: "view" },
        { id: "2", agentId: "private", userId: "someone", access: "edit" },
        { id: "3", agentId: "granted elsewhere", userId: "me", organizationId: "other" },
      ],
      agentMessages: ["private", "granted"].map((agentId) => ({ id: `to ${agentId}`, agentId })),
    });
    const agentIds = stored.agents!.map(({ id }) => id as string);
    expect(await ids("agents.byIds", { agentIds })).toEqual([
      "own",
      "shared",
      "shared by default",
      "granted",
    ]);
    expect(await ids("agentMessages.forAgents", { agentIds })).toEqual(["to granted"]);
  });

  it("offers a project only reports that it lacks and that the member may edit", async () => {
    const mine = { createdBy: "me", shareScope: "private" };
    await store({
      reports: [
        { id: "own", ...mine },
        { id: "of another project", ...mine, projectId: "q" },
        { id: "of this project", ...mine, projectId: "p" },
        { id: "editable", createdBy: "you", orgAccess: "edit" },
        { id: "viewable", createdBy: "you", orgAccess: "view" },
        { id: "private", createdBy: "you", shareScope: "private", orgAccess: "edit" },
        { id: "edit grant", createdBy: "you", shareScope: "private" },
        { id: "view grant", createdBy: "you", shareScope: "private" },
      ].map((report, index) => ({ ...report, title: "R", status: "draft", updatedAt: -index })),
      reportUserAccess: [
        { reportId: "edit grant", userId: "me", access: "edit" },
        { reportId: "view grant", userId: "me", access: "view" },
      ],
    });
    expect(await ids("reports.availableForProject", { projectId: "p", search: "" })).toEqual([
      "own",
      "of another project",
      "editable",
      "edit grant",
    ]);
  });

  it.each([
    { permissions: [], creator: [], other: [] },
    { permissions: ["org:admin:manage"], creator: [], other: [] },
    { permissions: ["org:product:write"], creator: ["own"], other: [] },
    {
      permissions: ["org:product:write", "org:admin:manage"],
      creator: ["own"],
      other: ["yours"],
    },
  ])("shows share settings only to users who may change them: $permissions", async (expected) => {
    const ctx = { ...ME, permissions: expected.permissions };
    await store({
      projects: [
        { id: "own", createdBy: "me" },
        { id: "yours", createdBy: "you" },
      ],
    });
    const settings = (projectId: string) => ids("projects.shareSettings", { projectId }, ctx);
    expect(await settings("own")).toEqual(expected.creator);
    expect(await settings("yours")).toEqual(expected.other);
  });
});

describe("the report feed", () => {
  it("lists the user's reports, all published ones on request, and searches titles", async () => {
    const published = { status: "published", createdBy: "you" };
    await store({
      reports: [
        { id: "draft", title: "100% sales", createdBy: "me", status: "draft" },
        { id: "archived", title: "Old", createdBy: "me", status: "archived" },
        // left out, because nobody has given it a title
        { id: "untitled", title: "Untitled Dashboard", createdBy: "me", status: "draft" },
        { id: "published", title: "1000 SALES", ...published },
        { id: "your draft", title: "Sales", createdBy: "you", status: "draft" },
      ],
    });
    const feed = (args: ReadonlyJSONObject) => ids("reports.feedForUser", args);
    expect(await feed({})).toEqual(["draft"]);
    expect(await feed({ showAllOrgReports: true })).toEqual(["draft", "published"]);
    expect(await feed({ showAllOrgReports: true, search: " sales " })).toEqual([
      "draft",
      "published",
    ]);
    expect(await feed({ showAllOrgReports: true, search: "100%" })).toEqual(["draft"]);
  });
});

it("finds only the reviews of the given dataset, even if its id contains a wildcard", async () => {
  const review = {
    kind: "doc_keeper.chat_override_review",
    subjectType: "dataset_column",
    state: "open",
    assigneePrincipalType: "user",
    assigneePrincipalId: "me",
  };
  await store({
    workItems: [
      { id: "1", ...review, subjectId: "a_b:amount" },
      { id: "2", ...review, subjectId: "axb:amount" },
      { id: "3", ...review, subjectId: "a_b:price", assigneePrincipalId: "you" },
    ],
  });
  expect(await ids("workItems.openChatOverrideReviewsForDataset", { datasetId: "a_b" })).toEqual([
    "1",
  ]);
});

describe("automatic refresh", () => {
  const subscriptions = [
    { id: "report", targetKind: "report", targetId: "r", reportId: "r" },
    { id: "older report", reportId: "old" },
    { id: "lost report", targetKind: "report", targetId: "gone", reportId: "gone" },
    { id: "flow", targetKind: "flow", targetId: "f", flowId: "f" },
    { id: "older artifact", artifactId: "a" },
    { id: "metric", targetKind: "metric", targetId: "m" },
    { id: "of two targets", targetKind: "flow", targetId: "x", flowId: "x", reportId: "r" },
    { id: "without column", targetKind: "flow", targetId: "y" },
    { id: "without target" },
  ];

  it("finds a subscription by its target, in the current and in the older form", async () => {
    await store({ autorefreshSubscriptions: subscriptions, reports: [{ id: "r" }, { id: "old" }] });
    const find = (targetKind: string, targetId: string) =>
      ids("autorefresh.subscriptionByTarget", { targetKind, targetId });
    expect(await find("report", "r")).toEqual(["report"]);
    expect(await find("report", "old")).toEqual(["older report"]);
    expect(await find("report", "gone")).toEqual([]);
    expect(await find("flow", "f")).toEqual(["flow"]);
    expect(await find("flow", "x")).toEqual([]);
    expect(await find("artifact", "a")).toEqual(["older artifact"]);
    expect(await find("metric", "m")).toEqual(["metric"]);
    expect(await find("managed_dataset", "m")).toEqual([]);
  });

  it("lists only jobs of subscriptions with exactly one complete target", async () => {
    await store({
      autorefreshSubscriptions: subscriptions,
      reports: [{ id: "r" }, { id: "old" }],
      autorefreshJobs: subscriptions.map(({ id }) => ({ id, subscriptionId: id })),
    });
    const jobs = await Promise.all(
      subscriptions.map(({ id }) => ids("autorefresh.jobsBySubscription", { subscriptionId: id })),
    );
    expect(jobs.flat()).toEqual(["report", "older report", "flow", "older artifact", "metric"]);
  });
});

describe("automation runs", () => {
  it.each([
    { args: {}, runs: ["manual", "b", "a"] },
    { args: { presetId: "", ruleId: "", createdAfterMs: 0 }, runs: ["manual", "b", "a"] },
    { args: { ruleIds: [] }, runs: ["manual"] },
    { args: { ruleIds: ["rule a", "rule x"] }, runs: ["a"] },
    { args: { ruleId: "rule b", status: "running" }, runs: ["b"] },
    { args: { createdAfterMs: 2, limit: 1 }, runs: ["manual"] },
  ])("with $args, finds the runs $runs", async ({ args, runs }) => {
    const run = { userId: "me", status: "running" };
    await store({
      agents: [
        { id: "a", ...run, triggerRuleId: "rule a", createdAt: 1 },
        { id: "b", ...run, triggerRuleId: "rule b", createdAt: 2 },
        { id: "manual", ...run, automationRunSource: "manual_test", createdAt: 3 },
        { id: "chat", ...run, createdAt: 4 },
      ],
    });
    expect(await ids("agents.triggerRuns", args)).toEqual(runs);
  });
});

it("lists a report among recent items and favorites only while the report exists", async () => {
  const favorite = { userId: "me", itemType: "report" };
  const recent = { userId: "me", type: "report", lastViewedAt: 1 };
  await store({
    reports: [
      { id: "r", status: "published" },
      { id: "archived", status: "archived" },
    ],
    recentItems: [
      { id: "1", ...recent, reportId: "r" },
      { id: "2", ...recent, reportId: "archived" },
      { id: "3", ...recent, reportId: "gone" },
      { id: "4", ...recent, type: "node" },
      { id: "5", ...recent, type: "node", lastViewedAt: null },
    ],
    favorites: [
      { ...favorite, itemId: "r", reportId: "r" },
      { ...favorite, itemId: "gone", reportId: "gone" },
      { ...favorite, itemType: "node", itemId: "n" },
    ],
  });
  expect(await ids("recents.forUser", { limit: 9 })).toEqual(["1", "4"]);
  const favoriteOf = (itemType: string, itemId: string) =>
    client.run(queryOf("favorites.byItem", { itemType, itemId }, ME));
  expect(await favoriteOf("report", "r")).toMatchObject({ itemId: "r" });
  expect(await favoriteOf("report", "gone")).toBeUndefined();
  expect(await favoriteOf("node", "n")).toMatchObject({ itemId: "n" });
});

function queryNames() {
  const entries = (level: object) => Object.entries(level).filter(([key]) => key !== "~");
  return entries(syncedQueries).flatMap(([namespace, queries]) =>
    entries(queries).map(([name]) => `${namespace}.${name}`),
  );
}

/** Arguments for every query. Each query ignores the ones that it does not declare. */
const EVERY_ARGUMENT: ReadonlyJSONObject = {
  ...Object.fromEntries(
    `agent artifact contextItem dataSnapshot databaseConfig dataset doc documentationSnapshot flow
    item metric node nodeRun parentAgent preset project report rule subject subscription target
    version visualization vizVersion workItem`
      .split(/\s+/)
      .flatMap((item) => [
        [`${item}Id`, "a"],
        [`${item}Ids`, ["a"]],
      ]),
  ),
  automationKey: "a",
  cacheKey: "a",
  contextItemType: "report",
  itemType: "report",
  limit: 5,
  names: ["a"],
  search: "a",
  subjectType: "a",
  targetKind: "report",
};
