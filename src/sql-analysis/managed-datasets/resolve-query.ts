/**
 * Finds the managed datasets that a query on the agent's local database refers to, and the places
 * in the SQL where it does so.
 */
import { Effect } from "effect";
import { getManagedDatasetQueryCatalog } from "../../agent-rpc/dataset-calls.ts";
import { ManagedDatasetSnapshotError } from "../../agent-rpc/managed-snapshots.ts";
import type { AgentRpcCredentials } from "../../agent-rpc/typed-client.ts";
import { SqlParser } from "../parse-client.ts";
import { statementsOf } from "../parse-reply.ts";
import { isQuery } from "../syntax-tree.ts";
import { bindManagedDatasetsInSql, type LocalNames } from "./bind-references.ts";

export interface ManagedDatasetQueryRequest extends LocalNames {
  /** If absent, the query can refer to datasets only by their id. */
  readonly databaseConfigId?: string | undefined;
  readonly config: AgentRpcCredentials;
  readonly sql: string;
}

export const resolveManagedDatasetQuery = Effect.fn("managedDataset.resolveQuery")(function* (
  request: ManagedDatasetQueryRequest,
) {
  const { sql, localTables, localRelations } = request;
  const catalog = yield* queryCatalogOf(request);
  const lowerCase = sql.toLowerCase();
  // In a quoted name, each double quote is written twice.
  const mentions = (text: string) =>
    [text, text.replaceAll('"', '""')].some((form) => lowerCase.includes(form.toLowerCase()));
  const mentionsIdOrAddress =
    mentions("dataset:") ||
    catalog.some(({ address }) => address && [address.connection, address.dataset].some(mentions));
  if (!mentionsIdOrAddress && !catalog.some(({ name }) => mentions(name))) return [];

  const parser = yield* SqlParser;
  const trees = statementsOf(yield* parser.parseSql(quotePlaceholders(sql), "duckdb"));
  if (trees === undefined) {
    // Only names were found, which can also be ordinary words in a query that reads no dataset.
    if (!mentionsIdOrAddress) return [];
    return yield* refusal(
      "SQL parser unavailable or returned an invalid dataset query. No datasets were loaded.",
    );
  }

  const bindings = yield* Effect.try({
    try: () => bindManagedDatasetsInSql({ trees, catalog, localTables, localRelations }),
    catch: (cause) =>
      refusal(cause instanceof Error ? cause.message : "Could not bind dataset relations.", cause),
  });
  if (bindings.length > 0 && (trees.length !== 1 || !isQuery(trees[0]))) {
    return yield* refusal("Managed dataset queries must contain one read-only SELECT statement.");
  }
  return bindings;
});

/** Empty if the request fails. The query can then refer to datasets only by their id. */
function queryCatalogOf({ databaseConfigId, config }: ManagedDatasetQueryRequest) {
  return Effect.promise(async () => {
    if (!databaseConfigId) return [];
    const entries = await getManagedDatasetQueryCatalog(config).catch(() => []);
    return entries.map(({ id, name, sqlAddress }) => ({
      datasetId: id,
      name,
      address: sqlAddress,
    }));
  });
}

/**
 * Turns placeholders into quoted names, which the parser accepts. The length of the SQL stays the
 * same, so that the offsets remain valid.
 */
const quotePlaceholders = (sql: string) => sql.replace(/\{(outputTableName:[^}]*)\}/g, '"$1"');

const refusal = (message: string, cause?: unknown) =>
  new ManagedDatasetSnapshotError({ message, cause });
