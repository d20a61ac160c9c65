/** Steps of archiving, restoring and deleting a chat on the server, after its guard has passed. */
import { Effect } from "effect";
import { tryServerStep } from "../framework/effectful-bodies.ts";
import { findById, query } from "../framework/statements.ts";

export const readStatusColumn = Effect.fn("zero-mutators.agents.readStatusColumn")(function* (
  agentId: string,
  column: "status" | "pre_archive_status",
) {
  const [agent] = yield* onAgent<{ value: string | null }>(
    agentId,
    `select ${column} as value from agents where id = $1 and organization_id = $2`,
    `Failed to read ${column} for agent ${agentId}`,
  );
  return agent?.value ?? null;
});

/** The caller chooses `recentItemId`, so the item is changed only if it belongs to this chat. */
export function markRecentItemArchived(agentId: string, recentItemId: string) {
  return tryServerStep("Failed to archive recent item", (tx, { orgId }) =>
    query(
      tx,
      `update recent_items set status = 'archived'
       where item_id = $1 and organization_id = $2 and id = $3`,
      [agentId, orgId, recentItemId],
    ),
  );
}

export const clearArchivedRecentItem = Effect.fn("zero-mutators.agents.clearArchivedRecentItem")(
  function* (agentId: string) {
    yield* onAgent(
      agentId,
      `update recent_items set status = null
     where item_id = $1 and organization_id = $2 and type = 'agent' and status = 'archived'`,
      `Failed to restore recents row for agent ${agentId}`,
    );
  },
);

/** `union` drops duplicate rows, so the recursion ends even if parents form a cycle. */
const WITH_TREE = `
  with recursive tree as (
    select id from agents where id = $1 and organization_id = $2
    union
    select child.id from agents child join tree on child.parent_agent_id = tree.id
    where child.organization_id = $2
  )`;

/**
 * Locks a chat and all its subagents in the order of their ids. Must be the first step of a
 * deletion, so that concurrent deletions cannot deadlock.
 */
export const lockTree = Effect.fn("zero-mutators.agents.lockTree")(function* (agentId: string) {
  yield* tryServerStep(`Failed to lock agent ${agentId}`, (tx, { orgId }) =>
    findById(
      tx,
      `${WITH_TREE} select 1 from agents where id in (select id from tree) order by id for update`,
      [agentId, orgId],
    ),
  );
});

/**
 * Deletes the subagents at every depth, and the recent items of the subagents and of the chat. Does
 * not delete the chat itself.
 */
export const deleteDescendantsAndRecents = Effect.fn(
  "zero-mutators.agents.deleteDescendantsAndRecents",
)(function* (agentId: string) {
  yield* onAgent(
    agentId,
    `${WITH_TREE} delete from recent_items
     where organization_id = $2 and type = 'agent' and item_id in (select id::text from tree)`,
    `Failed to delete recents rows for agent ${agentId}`,
  );
  yield* onAgent(
    agentId,
    `${WITH_TREE} delete from agents where id in (select id from tree) and id <> $1`,
    `Failed to delete subagents of agent ${agentId}`,
  );
});

function onAgent<Row>(agentId: string, statement: string, failure: string) {
  return tryServerStep(failure, (tx, { orgId }) => query<Row>(tx, statement, [agentId, orgId]));
}
