/** Types the columns of a Databricks result by the values that its library made of them. */
import { PgTypeOids } from "../../../shared/pg-type-oids.ts";
import { exactNumber } from "../../parquet/exact-number.ts";
import { mapRows, rowSlices } from "../../row-slices.ts";
import {
  JSON_ARRAY_OID,
  plainValue,
  type QueryExecutionResult,
  queryResult,
  typeOidLookup,
} from "../driver.ts";
import type { ToJsonValue } from "./nested-values.ts";

export const databricksTypeOids = typeOidLookup({
  [PgTypeOids.BOOL]: ["BOOLEAN"],
  [PgTypeOids.INT2]: ["BYTE", "SHORT"],
  [PgTypeOids.INT4]: ["INT", "INTEGER"],
  [PgTypeOids.INT8]: ["LONG", "BIGINT"],
  [PgTypeOids.FLOAT4]: ["FLOAT"],
  [PgTypeOids.FLOAT8]: ["DOUBLE"],
  [PgTypeOids.NUMERIC]: ["DECIMAL"],
  [PgTypeOids.TEXT]: ["STRING"],
  [PgTypeOids.BYTEA]: ["BINARY"],
  [PgTypeOids.DATE]: ["DATE"],
  [PgTypeOids.TIMESTAMPTZ]: ["TIMESTAMP"],
  [PgTypeOids.TIMESTAMP]: ["TIMESTAMP_NTZ"],
  [JSON_ARRAY_OID]: ["ARRAY"],
  [PgTypeOids.JSON]: ["MAP", "STRUCT"],
});

export interface DatabricksColumn {
  readonly name: string;
  /** A DECIMAL arrives as text, so only this tells it. */
  readonly isDecimal: boolean;
  /** For a list or a record. */
  readonly toJsonValue?: ToJsonValue | undefined;
}

export interface DatabricksResult {
  /** By the names of their columns. */
  readonly rows: readonly Readonly<Record<string, unknown>>[];
  /** Empty when the operation has no schema. */
  readonly columns: readonly DatabricksColumn[];
}

export async function typeDatabricksResult({
  rows,
  columns,
}: DatabricksResult): Promise<QueryExecutionResult> {
  // A record puts names such as "2024" first and holds each name once; the schema has them as they were asked for.
  const described: readonly DatabricksColumn[] =
    columns.length > 0
      ? columns
      : Object.keys(rows[0] ?? {}).map((name) => ({ name, isDecimal: false }));
  const types: (string | undefined)[] = [];
  for await (const slice of rowSlices(rows)) {
    described.forEach(({ name, isDecimal }, at) => {
      for (const row of slice) types[at] = widen(types[at], typeOf(row[name], isDecimal));
    });
  }
  const fields = described.map(({ name }, at) => {
    const nativeType = types[at] ?? "STRING";
    return { name, dataTypeID: databricksTypeOids(nativeType), nativeType };
  });
  return queryResult(
    fields,
    await mapRows(rows, (row) =>
      described.map(({ name, toJsonValue = plainValue }) => toJsonValue(row[name])),
    ),
  );
}

/** Each holds all values of those before it. */
const NUMBER_TYPES = ["BIGINT", "DOUBLE", "DECIMAL"];

/** The first value decides, but among numbers the most demanding one. */
function widen(known: string | undefined, next: string | undefined): string | undefined {
  if (known === undefined || next === undefined || known === next) return known ?? next;
  const rank = NUMBER_TYPES.indexOf(known);
  return rank >= 0 && NUMBER_TYPES.indexOf(next) > rank ? next : known;
}

function typeOf(value: unknown, isDecimal: boolean): string | undefined {
  if (value === null || value === undefined) return undefined;
  if (typeof value === "string" && isDecimal) {
    const number = exactNumber(value);
    return typeof number === "string" ? "DECIMAL" : typeOf(number, false);
  }
  if (typeof value === "number") return Number.isSafeInteger(value) ? "BIGINT" : "DOUBLE";
  if (typeof value === "bigint") return "BIGINT";
  if (typeof value === "boolean") return "BOOLEAN";
  if (value instanceof Date) return "TIMESTAMP";
  if (value instanceof Uint8Array) return "BINARY";
  if (Array.isArray(value)) return "ARRAY";
  return typeof value === "object" ? "STRUCT" : "STRING";
}
