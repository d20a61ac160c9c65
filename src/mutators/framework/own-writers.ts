/**
 * The sync library's table writers find a row by its key alone, and the caller chooses the key. The
 * functions here keep a mutator on the server from changing rows of other organisations, and from
 * changing an existing row when it should create one.
 */
import {
  type MutatorTx,
  type ServerTx,
  ZeroMutatorExecutionError,
} from "../../shared/mutator-environment.ts";
import { type SyncedSchema, syncedSchema } from "../../shared/sync/synced-schema.ts";
import type { Table } from "../../shared/sync/synced-table.ts";
import { hasRow } from "./statements.ts";

export type TableName = keyof SyncedSchema["tables"];
type Write = (row: Readonly<Record<string, unknown>>) => Promise<void>;

/**
 * Returns table writers that ignore rows of other organisations: a write to such a row does
 * nothing.
 */
export function ownWriters(tx: ServerTx, orgId: string): ServerTx["mutate"] {
  const own = (name: TableName) => {
    const writer = tx.mutate[name] as unknown as Record<
      "insert" | "update" | "upsert" | "delete",
      Write
    >;
    const { primaryKey, columns }: Table = syncedSchema.tables[name];
    const sameKey = primaryKey
      .map((key, index) => `"${columns[key]!.serverName ?? key}" = $${index + 2}`)
      .join(" and ");
    const foreignRow = `select 1 from ${serverTable(name)} where (organization_id <> $1 or $1 is null) and ${sameKey}`;
    const unlessForeign =
      (write: Write): Write =>
      async (row) => {
        if (!(await hasRow(tx, foreignRow, [orgId, ...primaryKey.map((key) => row[key])]))) {
          await write(row);
        }
      };
    return {
      insert: writer.insert,
      update: unlessForeign(writer.update),
      upsert: unlessForeign(writer.upsert),
      delete: unlessForeign(writer.delete),
    };
  };
  return new Proxy({} as ServerTx["mutate"], { get: (_, name) => own(name as TableName) });
}

/**
 * Fails if the last insert did not create the row, because an insert silently skips an id that is
 * in use. Call this right after the insert if the mutator goes on to use the new row. Does not work
 * inside a savepoint, where new rows have another transaction id.
 */
export async function requireCreated(
  tx: MutatorTx,
  table: "agents" | "nodes" | "nodeVersions" | "reportVersions",
  id: string,
): Promise<void> {
  const createdHere = `select 1 from ${serverTable(table)} where id = $1 and xmin = pg_current_xact_id()::xid`;
  if (tx.location === "server" && !(await hasRow(tx, createdHere, [id]))) {
    throw new ZeroMutatorExecutionError({ message: `The id ${id} is already in use` });
  }
}

/** Returns the table's name, quoted for use in SQL. */
export function serverTable(name: TableName): string {
  const { serverName = name }: Table = syncedSchema.tables[name];
  return `"${serverName}"`;
}
