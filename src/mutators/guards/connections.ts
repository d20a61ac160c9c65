/**
 * Guards that decide who may archive, unarchive and delete a warehouse connection. They run only on
 * the server.
 */
import { Effect, Schema } from "effect";
import {
  ZeroMutatorEnvironment,
  ZeroMutatorExecutionError,
  authorizationDeniedDetails,
} from "../../shared/mutator-environment.ts";
import { decideOwnerAuthority, isOwnedByOrShared } from "../../shared/permissions.ts";
import { tryServerStep } from "../framework/effectful-bodies.ts";
import { findById } from "../framework/statements.ts";
import { recordAuthorityOverride } from "./override-audit.ts";

export interface GuardedConnection {
  readonly isDefault: boolean | null;
  readonly archivedAt: Date | null;
  /** Null if the connection belongs to all members. */
  readonly userId: string | null;
}

/** Also locks the connection, so that its state cannot change between the check and the write. */
export const loadConfigForGuard = Effect.fn("zero-mutators.org.loadConfigForGuard")(function* (
  configId: string,
) {
  const config = yield* tryServerStep("Failed to load database configuration", (tx, ctx) =>
    findById<GuardedConnection>(
      tx,
      `select is_default as "isDefault", archived_at as "archivedAt", user_id as "userId"
       from analytical_database_configs where id = $1 and organization_id = $2 for update`,
      [configId, ctx.orgId],
    ),
  );
  return (
    config ??
    (yield* new ZeroMutatorExecutionError({ message: "Database configuration not found" }))
  );
});

export const requireConnectionLifecycleAuthority = Effect.fn(
  "zero-mutators.org.requireConnectionLifecycleAuthority",
)(function* (config: GuardedConnection, configId: string, action: "archive" | "unarchive") {
  const { ctx } = yield* ZeroMutatorEnvironment;
  const access = isOwnedByOrShared(config, ctx.userId) ? "owner" : "none";
  const decision = decideOwnerAuthority({ permissions: ctx.permissions, access });
  if (!decision.allowed) {
    return yield* new ConnectionOwnershipError({
      message:
        decision.denial === "missing_product_write"
          ? "You do not have permission to change data in this workspace"
          : `Only the owner or an admin can ${action} this database configuration`,
    });
  }
  if (decision.isOverride) {
    yield* tryServerStep("Failed to record the admin authority override", (tx) =>
      recordAuthorityOverride(
        tx,
        ctx,
        { subjectType: "analytical_database_config", subjectId: configId },
        {
          action: `admin.${action}AnalyticalDatabaseConfig`,
          ordinaryAuthority: "connection_owner",
          overrideAuthority: decision.resolvedAuthority,
          targetOwnerUserId: config.userId,
        },
      ),
    );
  }
});

/** Administrators cannot act in place of the owner here. */
export function requireConnectionOwner(
  config: GuardedConnection,
  userId: string,
  action: "delete",
): Effect.Effect<void, ConnectionOwnershipError> {
  return isOwnedByOrShared(config, userId)
    ? Effect.void
    : new ConnectionOwnershipError({
        message: `Only the owner can ${action} this database configuration`,
      });
}

export class ConnectionOwnershipError extends Schema.TaggedError<ConnectionOwnershipError>()(
  "ConnectionOwnershipError",
  { message: Schema.String },
) {
  get details() {
    return authorizationDeniedDetails(this._tag);
  }
}
