/** Tests that concurrent changes to the same rows, in different orders, never deadlock. */
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import { databaseForFile, failuresOf, storeNode, timestamp } from "./testing/fixtures.ts";
import { type Call, server } from "./testing/test-database.ts";

const db = await databaseForFile();
const times = <Item>(make: () => Promise<Item>) => Promise.all(Array.from({ length: 8 }, make));

async function sortBlocks(): Promise<Call[]> {
  const docId = randomUUID();
  const artifact_id = await db.insert("artifacts");
  await db.insert("artifact_versions", { artifact_id, element_doc_id: docId });
  const ids = await times(() =>
    db.insert("artifact_elements", { doc_id: docId, id: randomUUID() }),
  );
  const sort = (orderedIds: string[]) =>
    server.artifactElements.reorderSiblings({ docId, parentElementId: null, orderedIds });
  return [sort(ids), sort(ids.toReversed())];
}

async function sortProjects(): Promise<Call[]> {
  const ids = await times(() => db.insert("projects", { created_by: "me" }));
  const sort = (projectIds: string[]) =>
    server.projects.reorderProjects({
      orderedProjects: projectIds.map((projectId, sortOrder) => ({ projectId, sortOrder })),
    });
  return [sort(ids), sort(ids.toReversed())];
}

async function deleteNodes(): Promise<Call[]> {
  const ids = (await times(() => storeNode(db, { kind: "local_query" }))).map(
    ({ nodeId }) => nodeId,
  );
  const without = { visualizationIds: [], reportItemIds: [], reportNodeItemIds: [], timestamp };
  const remove = (nodeIds: string[]) => server.flows.deleteNodeCascade({ nodeIds, ...without });
  return [remove(ids), remove(ids.toReversed())];
}

/**
 * Deletes a chat and its subagents at the same time. Some subagents have smaller ids than the chat
 * and some have larger ones, so the deletions could lock the rows in different orders.
 */
async function deleteChats(): Promise<Call[]> {
  const columns = { user_id: "me", archived_at: new Date(timestamp) };
  const parent = await db.insert("agents", columns);
  const children = await times(() => db.insert("agents", { ...columns, parent_agent_id: parent }));
  for (const item_id of [parent, ...children]) {
    await db.insert("recent_items", { id: randomUUID(), type: "agent", item_id });
  }
  return [parent, ...children].map((agentId) => server.agents.deleteAgent({ agentId }));
}

/** Saving a report replaces its links, while the deletion removes the same links. */
async function saveAndDeleteCharts(): Promise<Call[]> {
  const reportId = await db.insert("reports", { created_by: "me" });
  const visualizationIds = await times(async () => {
    const visualization_id = await db.insert("dag_visualizations");
    await db.insert("dag_visualization_versions", { visualization_id, version_ordinal: 1 });
    return visualization_id;
  });
  const save = (currentVersionId: string | null) =>
    server.reports.updateReportContent({
      reportId,
      content: visualizationIds.map((visualizationId) => ({ type: "chart", visualizationId })),
      autosave: true,
      newVersionId: randomUUID(),
      currentVersionId,
      currentVersionNumber: null,
      currentVersionReportItems: [],
      currentVersionReportNodeItems: [],
      timestamp,
    });
  await db.run(save(null));
  const { current_version_id } = await db.row("reports", reportId);
  const without = { nodeIds: [], reportItemIds: [], reportNodeItemIds: [], timestamp };
  return [
    save(current_version_id),
    server.flows.deleteNodeCascade({ visualizationIds, ...without }),
  ];
}

it.each(
  Object.entries({ sortBlocks, sortProjects, deleteNodes, deleteChats, saveAndDeleteCharts }),
)("%s: concurrent calls never deadlock", async (_name, prepare) => {
  for (let round = 0; round < 8; round += 1) {
    const failures = await failuresOf((await prepare()).map((call) => db.run(call)));
    // A later call may find that its chat is already deleted.
    expect(failures.filter((message) => !/^Agent .* not found$/.test(message))).toEqual([]);
  }
});
