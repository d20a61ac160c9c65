/**
 * Decides who may change a visualization's version in place: only its author. This guard runs only
 * on the server.
 */
import { Effect, Schema } from "effect";
import {
  ZeroMutatorEnvironment,
  authorizationDeniedDetails,
} from "../../shared/mutator-environment.ts";
import { tryServerStep } from "../framework/effectful-bodies.ts";
import { findById } from "../framework/statements.ts";

export const requireVersionOwner = Effect.fn("zero-mutators.visualizations.requireVersionOwner")(
  function* (versionId: string) {
    const { ctx } = yield* ZeroMutatorEnvironment;
    const version = yield* tryServerStep(
      `Failed to verify visualization version access for ${versionId}`,
      (tx) =>
        findById<{ createdBy: string | null }>(
          tx,
          `select created_by as "createdBy" from dag_visualization_versions
       where id = $1 and organization_id = $2`,
          [versionId, ctx.orgId],
        ),
    );
    if (version?.createdBy !== ctx.userId) {
      const message = version
        ? `Visualization version ${versionId}: insufficient access`
        : `Visualization version ${versionId} not found`;
      return yield* new VisualizationVersionAccessError({ message, versionId });
    }
  },
);

export class VisualizationVersionAccessError extends Schema.TaggedError<VisualizationVersionAccessError>()(
  "VisualizationVersionAccessError",
  { message: Schema.String, versionId: Schema.String },
) {
  get details() {
    return authorizationDeniedDetails(this._tag);
  }
}
