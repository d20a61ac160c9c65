/** Turns a request's parameters into calls of the warehouse host, for each kind of warehouse. */
import { Either } from "effect";
import type { SchemaScanResult } from "../../../contract/desktop-contract/warehouse.ts";
import type { WarehouseOperations } from "../../host/warehouse-host.ts";
import type { ExecuteWarehouseQueryResult } from "../../ipc-protocol.ts";
import {
  BigQueryConnection,
  DatabricksConnection,
  decodeFields,
  providerOf,
  type RequestType,
  SnowflakeConnection,
  SnowflakePreviewScope,
  SnowflakeScanScope,
} from "./records.ts";

/** A warehouse, with the connection that one request names. */
export interface Warehouse {
  readonly name: "Snowflake" | "BigQuery" | "Databricks";
  /** What the log shows of the connection. Catalog previews log `loggedOfPreview`. */
  readonly logged: object;
  readonly loggedOfPreview: object;
  scan(host: WarehouseOperations, requestId: string): Promise<typeof SchemaScanResult.Type>;
  query(
    host: WarehouseOperations,
    sql: string,
    delivery: QueryDelivery,
  ): Promise<ExecuteWarehouseQueryResult>;
  test(host: WarehouseOperations): Promise<unknown>;
  cancel(host: WarehouseOperations, requestId: string): Promise<unknown>;
}
type QueryDelivery = Omit<Parameters<WarehouseOperations["executeSnowflakeQuery"]>[0], "params">;

export function decodeWarehouse(
  params: unknown,
  type: RequestType,
): Either.Either<Warehouse, string> {
  return { snowflake, bigquery, databricks }[providerOf(params)](params, type);
}

function snowflake(params: unknown, type: RequestType): Either.Either<Warehouse, string> {
  const decoded = Either.all([decodeFields(SnowflakeConnection, params), scopeOf(params, type)]);
  return Either.map(decoded, ([connection, scope]) => {
    const { account, warehouse, database } = connection;
    return {
      name: "Snowflake",
      logged: { account, warehouse },
      loggedOfPreview: { account, warehouse, database },
      scan: (host) => host.executeSnowflakeSchemaScan({ ...connection, ...scope }),
      query: (host, sql, delivery) =>
        host.executeSnowflakeQuery({ ...delivery, params: { ...connection, sql } }),
      test: (host) => host.testSnowflakeConnection({ ...connection, sql: "SELECT 1 AS test" }),
      cancel: (host, requestId) => host.cancelSnowflakeQuery(requestId),
    };
  });
}

function scopeOf(
  params: unknown,
  type: RequestType,
): Either.Either<typeof SnowflakeScanScope.Type, string> {
  if (type === "schema_scan") return decodeFields(SnowflakeScanScope, params);
  if (type !== "catalog_preview") return Either.right({});
  return Either.map(decodeFields(SnowflakePreviewScope, params), ({ schema, ...scope }) =>
    schema ? { schemaFilter: { include: [schema] }, ...scope } : scope,
  );
}

function bigquery(params: unknown, requestType: RequestType): Either.Either<Warehouse, string> {
  return Either.map(decodeFields(BigQueryConnection, params), (connection) => ({
    name: "BigQuery",
    logged: connection,
    loggedOfPreview: connection,
    scan: (host, requestId) =>
      host.executeBigQuerySchemaScanViaChild({ requestId, requestType, params: connection }),
    query: (host, sql, delivery) =>
      host.executeBigQueryQuery({ ...delivery, params: { ...connection, sql } }),
    test: (host) => host.testBigQueryConnection({ ...connection, sql: "SELECT 1" }),
    cancel: (host, requestId) => host.cancelBigQueryQuery(requestId),
  }));
}

function databricks(params: unknown): Either.Either<Warehouse, string> {
  return Either.map(decodeFields(DatabricksConnection, params), (connection) => ({
    name: "Databricks",
    logged: { host: connection.host },
    loggedOfPreview: { host: connection.host, catalog: connection.catalog },
    scan: (host) => host.executeDatabricksSchemaScanViaChild(connection),
    query: (host, sql, delivery) =>
      host.executeDatabricksQuery({ ...delivery, params: { ...connection, sql } }),
    test: (host) => host.testDatabricksConnection({ ...connection, sql: "SELECT 1" }),
    cancel: (host, requestId) => host.cancelDatabricksQuery(requestId),
  }));
}
