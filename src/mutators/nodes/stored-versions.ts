/** Reads and checks the stored node versions that a caller wants to run. */
import { type ServerTx, ZeroMutatorExecutionError } from "../../shared/mutator-environment.ts";
import {
  archivedConnectionMessage,
  warehouseEngineConfigId,
} from "../../shared/nodes/node-connections.ts";
import type { NodeSpec } from "../../shared/nodes/node-spec.ts";
import { findById, isUuid, queryByIds } from "../framework/statements.ts";

export interface NodeVersionRef {
  readonly nodeId: string;
  readonly versionId: string;
}

/**
 * Returns the version's spec, or undefined if it has none. Fails unless the version belongs to this
 * node and this organisation.
 */
export async function loadNodeVersionSpec(
  tx: ServerTx,
  orgId: string,
  { nodeId, versionId }: NodeVersionRef,
): Promise<NodeSpec | undefined> {
  const version =
    isUuid(nodeId) &&
    (await findById<{ spec: NodeSpec | null }>(
      tx,
      "select spec from node_versions where id = $1 and node_id = $2 and organization_id = $3",
      [versionId, nodeId, orgId],
    ));
  if (!version) {
    throw new ZeroMutatorExecutionError({ message: `Node ${nodeId} not found` });
  }
  return version.spec ?? undefined;
}

export async function rejectArchivedConnectionTargets(
  tx: ServerTx,
  specs: readonly (NodeSpec | undefined)[],
  orgId: string,
): Promise<void> {
  const [archived] = await queryByIds<{ name: unknown }>(
    tx,
    `select name from analytical_database_configs
     where organization_id = $1 and id = any($2::uuid[]) and archived_at is not null limit 1`,
    orgId,
    specs.flatMap((spec) => warehouseEngineConfigId(spec) ?? []),
  );
  if (archived) {
    throw new ZeroMutatorExecutionError({
      message:
        typeof archived.name === "string"
          ? archivedConnectionMessage(archived.name)
          : "Failed to read node connection eligibility",
    });
  }
}
