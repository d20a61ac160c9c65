/**
 * Keeps mutators from storing ids of another organisation's rows. An id without any row passes:
 * many ids are just names, and where a row is required, the database's foreign keys check it.
 */
import {
  type MutatorContext,
  type MutatorTx,
  ZeroMutatorExecutionError,
} from "../../shared/mutator-environment.ts";
import { type NodeSpec, isNodeInput, nodeDependencyIds } from "../../shared/nodes/node-spec.ts";
import { type TableName, serverTable } from "../framework/own-writers.ts";
import { isUuid, query } from "../framework/statements.ts";

const TARGETS = {
  agents: "Agent",
  agentMessages: "Message",
  analyticalDatabaseConfigs: "Database configuration",
  artifacts: "Artifact",
  dagVisualizations: "Visualization",
  datasets: "Dataset",
  flows: "Flow",
  metrics: "Metric",
  nodes: "Node",
  projects: "Project",
  repositories: "Repository",
} satisfies Partial<Record<TableName, string>>;
type TargetTable = keyof typeof TARGETS;

/** The ids that a mutation is about to store, by table. Values that are not texts are ignored. */
export type LinkTargets = { readonly [Name in TargetTable]?: readonly unknown[] };

export async function rejectForeignTargets(
  tx: MutatorTx,
  ctx: MutatorContext,
  targets: LinkTargets,
): Promise<void> {
  if (tx.location === "client") {
    return;
  }
  for (const [table, given] of Object.entries(targets) as [TargetTable, unknown[]][]) {
    const ids = given.filter(
      (id) => typeof id === "string" && (table === "agentMessages" || isUuid(id)),
    );
    if (ids.length === 0) {
      continue;
    }
    const [foreign] = await query<{ id: string }>(
      tx,
      `select id from ${serverTable(table)} where (organization_id <> $1 or $1 is null) and id = any($2)
       limit 1`,
      [ctx.orgId, ids],
    );
    if (foreign) {
      throw new ZeroMutatorExecutionError({ message: `${TARGETS[table]} ${foreign.id} not found` });
    }
  }
}

/** Returns the nodes and connections that the specs refer to. */
export function specTargets(...specs: readonly NodeSpec[]): LinkTargets {
  const inputs = specs.flatMap((spec) => spec.inputs).filter(isNodeInput);
  return {
    nodes: [
      ...specs.flatMap((spec) => nodeDependencyIds(spec)),
      ...inputs.map(({ nodeId }) => nodeId),
    ],
    analyticalDatabaseConfigs: specs.map((spec) => spec["analyticalDatabaseConfigId"]),
  };
}

/**
 * The tables of linked items, by item type. Other items have no synced table. Reports are missing
 * too, because they have a guard of their own.
 */
const ITEM_TABLES: Readonly<Record<string, TargetTable>> = {
  agent: "agents",
  artifact: "artifacts",
  chat: "agents",
  dataset: "datasets",
  metric: "metrics",
  node: "nodes",
  project: "projects",
  repository: "repositories",
};

/** Returns the target of a favorite, a recent item or a project's context link. */
export function itemTarget(itemType: string, itemId: string): LinkTargets {
  const table = ITEM_TABLES[itemType];
  return table ? { [table]: [itemId] } : {};
}
