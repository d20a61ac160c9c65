/**
 * Decides who may change preferences: only the user that they belong to. This guard runs only on
 * the server.
 */
import { Effect, Schema } from "effect";
import {
  ZeroMutatorEnvironment,
  ZeroMutatorExecutionError,
} from "../../shared/mutator-environment.ts";
import { tryServerStep } from "../framework/effectful-bodies.ts";
import { query } from "../framework/statements.ts";
import { authorizationDenied, flaggedDetails } from "./refusals.ts";

const Owners = Schema.Array(
  Schema.Struct({ userId: Schema.String, organizationId: Schema.String }),
);

export const requireOwner = Effect.fn("zero-mutators.userPreferences.requireOwner")(function* (
  preferencesId: string,
) {
  const { ctx } = yield* ZeroMutatorEnvironment;
  const rows = yield* tryServerStep(
    `Failed to verify user preferences ownership for ${preferencesId}`,
    (tx) =>
      query(
        tx,
        `select user_id as "userId", organization_id as "organizationId"
       from user_preferences where id = $1`,
        [preferencesId],
      ),
  );
  const [owner] = yield* Schema.decodeUnknown(Owners)(rows).pipe(
    Effect.mapError(
      (cause) =>
        new ZeroMutatorExecutionError({
          message: `Unexpected user preferences ownership row for ${preferencesId}`,
          cause,
        }),
    ),
  );
  if (owner && owner.organizationId !== ctx.orgId) {
    const message = `User preferences ${preferencesId}: cross-organization access`;
    return yield* new UserPreferencesAccessGuardError({ message, preferencesId });
  }
  if (owner?.userId !== ctx.userId) {
    const message = `User preferences ${preferencesId}: insufficient access`;
    return yield* new UserPreferencesAccessGuardError({
      message,
      preferencesId,
      authorizationDenied: true,
    });
  }
});

export class UserPreferencesAccessGuardError extends Schema.TaggedError<UserPreferencesAccessGuardError>()(
  "UserPreferencesAccessGuardError",
  { message: Schema.String, preferencesId: Schema.String, authorizationDenied },
) {
  get details() {
    return flaggedDetails(this);
  }
}
