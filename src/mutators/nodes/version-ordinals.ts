/** Finds the number of the next version of a node or a visualization. */
import type { MutatorContext, MutatorTx } from "../../shared/mutator-environment.ts";
import { findById } from "../framework/statements.ts";

const TABLES = {
  node: { owner: "nodes", versions: "node_versions", ownerId: "node_id" },
  visualization: {
    owner: "dag_visualizations",
    versions: "dag_visualization_versions",
    ownerId: "visualization_id",
  },
};

/**
 * On the server, counts the stored versions, because the caller may not know the newest one, and
 * locks the node or visualization until the transaction ends. In a client, continues from the
 * version that the user edited.
 */
export async function nextVersionOrdinal(
  tx: MutatorTx,
  { orgId }: MutatorContext,
  kind: keyof typeof TABLES,
  ownerId: string,
  editedOrdinal: number,
): Promise<number> {
  if (tx.location === "client") {
    return editedOrdinal + 1;
  }
  const table = TABLES[kind];
  await findById(
    tx,
    `select 1 from ${table.owner} where id = $1 and organization_id = $2 for no key update`,
    [ownerId, orgId],
  );
  // Not part of the statement above, because only a statement that starts after the lock sees the
  // newest version.
  const stored = await findById<{ highest: number | null }>(
    tx,
    `select max(version_ordinal)::int as highest from ${table.versions}
     where ${table.ownerId} = $1 and organization_id = $2`,
    [ownerId, orgId],
  );
  return (stored?.highest ?? 0) + 1;
}
