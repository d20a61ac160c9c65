/**
 * The server's `datasets` mutator: it resolves an inherited access, and records every change of
 * visibility.
 */
import { randomBytes } from "node:crypto";
import { Effect } from "effect";
import { resolveDatasetVisibility } from "../../shared/datasets/dataset-visibility.ts";
import { type ServerTx, ZeroMutatorExecutionError } from "../../shared/mutator-environment.ts";
import { isDcpLocalConnection } from "../../shared/nodes/node-connections.ts";
import { defineMutator } from "../framework/define-mutator.ts";
import { runMutatorBody, tryMutatorStep } from "../framework/effectful-bodies.ts";
import { findById, query } from "../framework/statements.ts";
import { DatasetAccessArgs } from "../namespaces/datasets.ts";
import { serverOnly } from "./server-only.ts";

/**
 * The field names are the aliases in the select below. `access` holds the visibility in effect,
 * while `accessOverride` holds an explicit choice and is null if the dataset inherits from its
 * connection.
 */
interface Dataset {
  readonly name: string;
  readonly access: string | null;
  readonly accessOverride: string | null;
  readonly connectionId: string;
}

export const datasets = {
  updateDatasetAccess: defineMutator(
    DatasetAccessArgs,
    runMutatorBody("zero-mutators.datasets.updateDatasetAccess", (mutation) =>
      Effect.gen(function* () {
        const { datasetId, mode } = mutation.args;
        const { orgId, userId } = mutation.ctx;
        // The raw SQL helpers below need a server transaction, which this call provides from the
        // general one.
        const tx = serverOnly(mutation.tx, "Server-only mutator");
        // The organization is part of the condition, so a dataset of another organization gives
        // the same "not found" error as an id that doesn't exist.
        const dataset = yield* tryMutatorStep("Failed to load dataset", () =>
          findById<Dataset>(
            tx,
            `select dataset_name as name, access, access_override as "accessOverride",
               database_config_id as "connectionId"
             from datasets where id = $1 and organization_id = $2`,
            [datasetId, orgId],
          ),
        );
        if (!dataset) {
          return yield* new ZeroMutatorExecutionError({
            message: `Dataset ${datasetId} not found`,
          });
        }
        // Null is the stored form of "inherit". Any other mode is stored as it is.
        const accessOverride = mode === "inherit" ? null : mode;
        // The connection's policy is read only for a null override. With mode "hidden" the result
        // is "hidden" without a query.
        const visibility =
          accessOverride ??
          (yield* tryMutatorStep("Failed to load connection policy", () =>
            inheritedVisibility(tx, orgId, dataset),
          ));
        // Every stored value except "hidden" counts as public, null included.
        const previousVisibility = dataset.access === "hidden" ? "hidden" : "public";
        // Both values must match before the update can be skipped. If a dataset is public by
        // inheritance and the mode is "public", the visibility stays the same, but the override
        // goes from null to "public". The row must be written, or a later policy change would
        // still affect the dataset.
        if (visibility === previousVisibility && accessOverride === dataset.accessOverride) {
          return;
        }
        yield* tryMutatorStep("Failed to update dataset access", () =>
          tx.mutate.datasets.update({ id: datasetId, access: visibility, accessOverride }),
        );
        // 16 random bytes give 22 base64url characters, of which 21 are kept, so an id has 24
        // characters with its prefix.
        const eventId = `ae_${randomBytes(16).toString("base64url").slice(0, 21)}`;
        const payload = { datasetId, datasetName: dataset.name, previousVisibility, visibility };
        // The cast to text comes first so that the parameter is sent as plain text and Postgres
        // parses it into an object. A driver that encodes jsonb parameters itself could otherwise
        // store the payload as one quoted JSON string.
        yield* tryMutatorStep("Failed to record visibility change", () =>
          query(
            tx,
            `insert into activity_events
               (id, organization_id, event_type, actor_type, actor_id, subject_type, subject_id, payload)
             values ($1, $2, 'dataset.visibility_changed', 'user', $3, 'dataset', $4, $5::text::jsonb)`,
            [eventId, orgId, userId, datasetId, JSON.stringify(payload)],
          ),
        );
      }),
    ),
  ),
};

/**
 * Works out the visibility of a dataset without an override, from the policy of its connection.
 */
async function inheritedVisibility(tx: ServerTx, orgId: string, dataset: Dataset) {
  // Without a matching row, `connection` is undefined, which the code below allows for.
  const [connection] = await query<{ policy: unknown; type: string; typeConfig: unknown }>(
    tx,
    `select visibility_policy as policy, type, type_config as "typeConfig"
     from analytical_database_configs where id = $1 and organization_id = $2`,
    [dataset.connectionId, orgId],
  );
  // The fallback for a dataset that no rule covers is "hidden" on a local connection and "public"
  // otherwise. A connection that wasn't found has no policy and also falls back to "public".
  return resolveDatasetVisibility({
    datasetName: dataset.name,
    currentAccess: dataset.access,
    rawPolicy: connection?.policy,
    whenNoRule: connection && isDcpLocalConnection(connection) ? "hidden" : "public",
  });
}
