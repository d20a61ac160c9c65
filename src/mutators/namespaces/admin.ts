/**
 * Mutators of warehouse connections, as a client runs them. The server has its own version of each.
 */
import { Schema } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import { text, timestamp } from "../framework/fields.ts";

export const ConnectionArgs = Schema.Struct({ id: text });
export const ArchiveConnectionArgs = Schema.Struct({ id: text, timestamp });

export const admin = {
  archiveAnalyticalDatabaseConfig: defineMutator(ArchiveConnectionArgs, ({ tx, args }) =>
    tx.mutate.analyticalDatabaseConfigs.update({ id: args.id, archivedAt: args.timestamp }),
  ),
  unarchiveAnalyticalDatabaseConfig: defineMutator(ConnectionArgs, ({ tx, args }) =>
    tx.mutate.analyticalDatabaseConfigs.update({ id: args.id, archivedAt: null }),
  ),
  deleteAnalyticalDatabaseConfig: defineMutator(ConnectionArgs, ({ tx, args }) =>
    tx.mutate.analyticalDatabaseConfigs.delete({ id: args.id }),
  ),
};
