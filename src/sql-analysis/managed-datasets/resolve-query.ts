/** The managed datasets that a query for the agent's local database reads, and where it names them. */
import { Effect } from "effect";
import { getManagedDatasetQueryCatalog } from "../../agent-rpc/dataset-calls.ts";
import { ManagedDatasetSnapshotError } from "../../agent-rpc/managed-snapshots.ts";
import type { AgentRpcCredentials } from "../../agent-rpc/typed-client.ts";
import { SqlParser } from "../parse-client.ts";
import { statementsOf } from "../parse-reply.ts";
import { isQuery } from "../syntax-tree.ts";
import { bindManagedDatasetsInSql, type LocalNames } from "./bind-references.ts";

export interface ManagedDatasetQueryRequest extends LocalNames {
  /** Without one, datasets can be named by their id only. */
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
    // A name alone may be any word of a query that has nothing to do with datasets.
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

/** Empty when it cannot be fetched: ids still bind then. */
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

/** The text keeps its length, so offsets in it are those of the request. */
const quotePlaceholders = (sql: string) => sql.replace(/\{(outputTableName:[^}]*)\}/g, '"$1"');

const refusal = (message: string, cause?: unknown) =>
  new ManagedDatasetSnapshotError({ message, cause });
