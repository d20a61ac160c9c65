/**
 * Guards for nodes that ordinary mutators must not change or run: private nodes, Data Models, and
 * nodes whose rows an automation's script produces.
 */
import { Schema } from "effect";
import {
  type MutatorContext,
  type ServerTx,
  ZeroMutatorExecutionError,
  authorizationDeniedDetails,
} from "../../shared/mutator-environment.ts";
import { AUTOMATION_SCRIPT_CONNECTOR_ID } from "../../shared/nodes/node-connections.ts";
import { hasRow, isUuid, queryByIds } from "../framework/statements.ts";

/**
 * Refuses the whole request as soon as one node or version is private. Ids without a row in the
 * caller's organization pass, so this does not prove that the targets exist.
 */
export async function rejectPrivateNodeTargets(
  tx: ServerTx,
  ctx: MutatorContext,
  targets: { readonly nodeIds: readonly string[]; readonly versionIds?: readonly string[] },
): Promise<void> {
  // A text that is no UUID would make the cast to uuid[] fail with a database error. It cannot
  // name a row either, so it is dropped.
  const nodeIds = targets.nodeIds.filter(isUuid);
  const versionIds = targets.versionIds?.filter(isUuid) ?? [];
  const somePrivate = `
    select 1 from nodes where organization_id = $1 and id = any($2::uuid[]) and is_private
    union all
    select 1 from node_versions where organization_id = $1 and id = any($3::uuid[]) and is_private
    limit 1`;
  // With no ids left, the query could not find anything and is skipped.
  if (
    nodeIds.length + versionIds.length > 0 &&
    (await hasRow(tx, somePrivate, [ctx.orgId, nodeIds, versionIds]))
  ) {
    throw new PrivateDagTargetAccessError({
      message: "Private nodes cannot be mutated through this mutation",
    });
  }
}

export async function rejectDataModelTargets(
  tx: ServerTx,
  targets: { readonly nodeIds: readonly string[]; readonly organizationId: string },
): Promise<void> {
  // Stops at the first match, so the message names one Data Model even if several were given.
  const [model] = await queryByIds<{ id: string }>(
    tx,
    "select id from nodes where organization_id = $1 and id = any($2::uuid[]) and type = 'model' limit 1",
    targets.organizationId,
    targets.nodeIds,
  );
  if (model) {
    throw new ZeroMutatorExecutionError({
      message: `Data Model ${model.id} cannot be consumed or executed as an ordinary node result`,
    });
  }
}

/**
 * Returns the ids of the versions whose rows only an automation's script produces. The ids are
 * spelled as in `versionIds`.
 */
export async function automationScriptVersionIds(
  tx: ServerTx,
  targets: { readonly versionIds: readonly string[]; readonly organizationId: string },
): Promise<ReadonlySet<string>> {
  // Selects the given text and not v.id, which PostgreSQL would print in lower case with hyphens.
  // An id given in upper case thus comes back in upper case, and callers can look up their own
  // spelling in the set.
  const rows = await queryByIds<{ given: string }>(
    tx,
    `select given from unnest($2::text[]) given join node_versions v on v.id = given::uuid
     where v.organization_id = $1 and v.spec ->> 'kind' = 'external_source'
       and v.spec ->> 'connectorId' = '${AUTOMATION_SCRIPT_CONNECTOR_ID}'`,
    targets.organizationId,
    targets.versionIds,
  );
  return new Set(rows.map(({ given }) => given));
}

export class PrivateDagTargetAccessError extends Schema.TaggedError<PrivateDagTargetAccessError>()(
  "PrivateDagTargetAccessError",
  { message: Schema.String },
) {
  /**
   * Derived from the tag, so this error is always reported as a denied authorization.
   */
  get details() {
    return authorizationDeniedDetails(this._tag);
  }
}
