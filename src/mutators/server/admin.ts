/**
 * The server's `admin` mutators: the default connection cannot be archived, and a connection can be
 * deleted only if it is archived and not used.
 */
import { Effect } from "effect";
import { hasErrorCode } from "../../base/error-cause.ts";
import { ZeroMutatorExecutionError } from "../../shared/mutator-environment.ts";
import { defineMutator } from "../framework/define-mutator.ts";
import { permissionGatedMutator, tryMutatorStep } from "../framework/effectful-bodies.ts";
import {
  loadConfigForGuard,
  requireConnectionLifecycleAuthority,
  requireConnectionOwner,
} from "../guards/connections.ts";
import { ArchiveConnectionArgs, ConnectionArgs } from "../namespaces/admin.ts";

/**
 * The PostgreSQL error code for a statement that a foreign key constraint refuses.
 */
const FOREIGN_KEY_VIOLATION = "23503";

/**
 * Each body loads the connection, checks the user's rights to it, and writes last. Yielding an
 * error ends the generator, so a failed check means that the write below it does not run.
 */
export const admin = {
  archiveAnalyticalDatabaseConfig: defineMutator(
    ArchiveConnectionArgs,
    permissionGatedMutator(
      "org:admin:manage",
      "zero-mutators.admin.archiveAnalyticalDatabaseConfig",
      ({ tx, args: { id } }) =>
        Effect.gen(function* () {
          const config = yield* loadConfigForGuard(id);
          yield* requireConnectionLifecycleAuthority(config, id, "archive");
          // Another connection has to become the default first, so archiving cannot leave the
          // organization with an archived default.
          if (config.isDefault) {
            return yield* new ZeroMutatorExecutionError({
              message:
                "Cannot archive the default database. Set another database as default first.",
            });
          }
          // The archive time is taken from the clock of the process that runs the mutator. Of the
          // arguments, just the id is used.
          yield* tryMutatorStep("Failed to archive database", () =>
            tx.mutate.analyticalDatabaseConfigs.update({ id, archivedAt: Date.now() }),
          );
        }),
    ),
  ),

  unarchiveAnalyticalDatabaseConfig: defineMutator(
    ConnectionArgs,
    permissionGatedMutator(
      "org:admin:manage",
      "zero-mutators.admin.unarchiveAnalyticalDatabaseConfig",
      ({ tx, args: { id } }) =>
        Effect.gen(function* () {
          // There is no check that the connection is archived: for an active one the update writes
          // null over null.
          yield* requireConnectionLifecycleAuthority(
            yield* loadConfigForGuard(id),
            id,
            "unarchive",
          );
          yield* tryMutatorStep("Failed to unarchive database", () =>
            tx.mutate.analyticalDatabaseConfigs.update({ id, archivedAt: null }),
          );
        }),
    ),
  ),

  deleteAnalyticalDatabaseConfig: defineMutator(
    ConnectionArgs,
    permissionGatedMutator(
      "org:admin:manage",
      "zero-mutators.admin.deleteAnalyticalDatabaseConfig",
      ({ tx, args: { id }, ctx }) =>
        Effect.gen(function* () {
          const config = yield* loadConfigForGuard(id);
          // Deleting asks for the owner of the connection, a different check from the lifecycle
          // authority used for archiving and unarchiving.
          yield* requireConnectionOwner(config, ctx.userId, "delete");
          if (config.archivedAt === null) {
            return yield* new ZeroMutatorExecutionError({
              message: "Database must be archived before it can be deleted",
            });
          }
          // Whether the connection is in use is not queried beforehand. The database refuses the
          // delete if a foreign key still points to the row, and `catch` turns that error into
          // advice for the user. Any other failure gets the general message, and both keep the
          // original error as the cause. The message depends on the cause, which is why
          // `tryMutatorStep` with its fixed message is not used here.
          yield* Effect.tryPromise({
            try: () => tx.mutate.analyticalDatabaseConfigs.delete({ id }),
            catch: (cause) =>
              new ZeroMutatorExecutionError({
                message: hasErrorCode(cause, FOREIGN_KEY_VIOLATION)
                  ? "Cannot delete: this database is still referenced by queries or metrics. Remove those first."
                  : "Failed to delete database",
                cause,
              }),
          });
        }),
    ),
  ),
};
