/** Lists the columns of a Snowflake database, schema by schema. */
import { Data } from "effect";
import { logPrivateFailure } from "../../../base/log-private-failure.ts";
import { isObjectRecord } from "../../../base/untyped-values.ts";
import type {
  SchemaFilter,
  SchemaScanResult,
  SnowflakeSchemaScanParams,
} from "../../../contract/desktop-contract/warehouse.ts";
import { cellText, scanInBatches, type ScannedColumn, schemaScanResult } from "../driver.ts";
import {
  getSnowflakeConnection,
  releaseSnowflakeConnection,
  snowflakeConnectionKey,
} from "./connections.ts";
import type { SnowflakeRow } from "./sdk.ts";
import { runSnowflakeStatement } from "./statements.ts";

const SCHEMAS_AT_ONCE = 10;
/** The most rows that SHOW statements return. A longer list is cut off, or the statement fails. */
const MAX_SHOWN_ROWS = 10_000;

export class InvalidSnowflakeIdentifierError extends Data.TaggedError(
  "InvalidSnowflakeIdentifierError",
)<{ readonly message: string }> {}

export async function scanSnowflakeSchema(
  params: typeof SnowflakeSchemaScanParams.Type,
): Promise<typeof SchemaScanResult.Type> {
  console.log("[snowflake-oauth] Starting schema scan", params);
  const connection = await getSnowflakeConnection(params);
  try {
    return await scan(params, (sql) =>
      runSnowflakeStatement(connection, sql, snowflakeConnectionKey(params)),
    );
  } finally {
    releaseSnowflakeConnection(connection);
  }
}

async function scan(
  params: typeof SnowflakeSchemaScanParams.Type,
  run: (sql: string) => Promise<SnowflakeRow[]>,
): Promise<typeof SchemaScanResult.Type> {
  const database = params.database && identifier("database", params.database);

  const listed = await run(database ? `SHOW SCHEMAS IN DATABASE ${database}` : "SHOW SCHEMAS");
  console.log("[snowflake-oauth] First schema row:", listed[0]);
  const names = listed
    .map((row) => cellText(row["name"] ?? row["NAME"] ?? row["schema_name"]))
    .filter((name) => name !== "" && name !== "INFORMATION_SCHEMA");
  console.log(`[snowflake-oauth] Found ${names.length} schemas before filtering:`, names);
  const schemas = filterSchemas(names, params.schemaFilter);
  console.log(`[snowflake-oauth] ${schemas.length} schemas after filtering`);

  const scanSchema = async (name: string) => {
    const schema = identifier("schema", name);
    const prefix = database ? `${database}.` : "";
    try {
      const shown = await run(`SHOW COLUMNS IN SCHEMA ${prefix}${schema}`).catch(
        (error: unknown) => {
          logPrivateFailure("warn", `[snowflake-oauth] SHOW COLUMNS failed for ${name}:`, error);
        },
      );
      const rows =
        shown !== undefined && shown.length < MAX_SHOWN_ROWS
          ? shown
          : await run(columnsStatement(prefix, schema));
      return rows.map(scannedColumn);
    } catch (error) {
      logPrivateFailure("warn", `[snowflake-oauth] Failed to scan schema ${name}:`, error);
      return [];
    }
  };
  const result = schemaScanResult(
    await scanInBatches(schemas, SCHEMAS_AT_ONCE, scanSchema, (done) =>
      console.log(`[snowflake-oauth] Scanned ${done}/${schemas.length} schemas`),
    ),
  );
  console.log(`[snowflake-oauth] Schema scan complete: ${result.tables.length} tables found`);
  return result;
}

/**
 * Returns the SQL to use when SHOW COLUMNS fails or omits columns. The rows have the same form: the
 * same fields, and the same names of data types.
 */
const columnsStatement = (prefix: string, schema: string) =>
  `SELECT table_schema AS schema_name, table_name, column_name, DECODE(data_type, 'NUMBER', 'FIXED', 'FLOAT', 'REAL', data_type) AS data_type FROM ${prefix}INFORMATION_SCHEMA.COLUMNS WHERE table_schema = '${schema}' ORDER BY table_name, ordinal_position`;

/** Returns the name if it is a plain identifier, because it goes into SQL without quotes. */
function identifier(kind: "database" | "schema", name: string): string {
  if (/^[A-Za-z0-9_$]+$/.test(name.trim())) return name.trim();
  throw new InvalidSnowflakeIdentifierError({
    message: `Invalid Snowflake ${kind} identifier: ${name}. Only alphanumeric, underscore, and dollar sign characters are allowed.`,
  });
}

function filterSchemas(
  names: readonly string[],
  { include = [], exclude = [] }: typeof SchemaFilter.Type = {},
): string[] {
  const [wanted, unwanted] = [include.map(patternTest), exclude.map(patternTest)];
  return names
    .filter((name) => wanted.length === 0 || wanted.some((pattern) => pattern.test(name)))
    .filter((name) => !unwanted.some((pattern) => pattern.test(name)));
}

/** Turns a pattern into a regular expression. Only `*` and `?` are wildcards. */
function patternTest(pattern: string): RegExp {
  const source = pattern.replace(/\*+|[^]/gu, (part) =>
    part.startsWith("*") ? ".*" : part === "?" ? "." : RegExp.escape(part),
  );
  return new RegExp(`^${source}$`, "isu");
}

function scannedColumn(row: SnowflakeRow): ScannedColumn {
  const cell = (name: string) => row[name] ?? row[name.toUpperCase()];
  return {
    table: `${cellText(cell("schema_name"))}.${cellText(cell("table_name"))}`,
    name: cellText(cell("column_name")),
    type: typeName(cell("data_type")),
  };
}

/** Reads the name from Snowflake's description of a type: `{"type":"FIXED","precision":38}`. */
function typeName(described: unknown): string {
  try {
    const description: unknown = typeof described === "string" ? JSON.parse(described) : described;
    return cellText(isObjectRecord(description) ? description["type"] : described);
  } catch {
    return cellText(described);
  }
}
