/** Maps PostgreSQL type OIDs to Parquet column types, and converts values for DuckDB. */
import { plainText } from "../../base/error-cause.ts";
import { isObjectRecord } from "../../base/untyped-values.ts";
import { PgTypeOids } from "../../shared/pg-type-oids.ts";
import { exactJsonText, exactNumber } from "./exact-number.ts";

const COLUMN_TYPES = {
  [PgTypeOids.BOOL]: "BOOLEAN",
  [PgTypeOids.BYTEA]: "BLOB",
  [PgTypeOids.CHAR]: "CHAR",
  [PgTypeOids.INT2]: "SMALLINT",
  [PgTypeOids.INT4]: "INTEGER",
  [PgTypeOids.OID]: "INTEGER",
  [PgTypeOids.INT8]: "BIGINT",
  [PgTypeOids.FLOAT4]: "REAL",
  [PgTypeOids.FLOAT8]: "DOUBLE",
  [PgTypeOids.NUMERIC]: "DECIMAL",
  [PgTypeOids.MONEY]: "DECIMAL",
  [PgTypeOids.TEXT]: "TEXT",
  [PgTypeOids.DATE]: "DATE",
  [PgTypeOids.TIME]: "TIME",
  [PgTypeOids.TIMESTAMP]: "TIMESTAMP",
  [PgTypeOids.TIMESTAMPTZ]: "TIMESTAMPTZ",
  [PgTypeOids.JSON]: "JSON",
  [PgTypeOids.JSONB]: "JSON",
  [PgTypeOids.ARRAY]: "JSON",
  [PgTypeOids.RECORD]: "JSON",
  [PgTypeOids.UUID]: "UUID",
} as const;

export type ColumnType = (typeof COLUMN_TYPES)[keyof typeof COLUMN_TYPES] | "VARCHAR";
export type Cell = string | number | boolean | null;

export const columnType = (oid: number): ColumnType =>
  (COLUMN_TYPES as Partial<Record<number, ColumnType>>)[oid] ?? "VARCHAR";

export const isNumeric = (type: ColumnType): boolean =>
  ["SMALLINT", "INTEGER", "BIGINT", "REAL", "DOUBLE", "DECIMAL"].includes(type);

export function cellConverter(type: ColumnType): (value: unknown) => Cell {
  const convert = presentValueConverter(type);
  return (value) => (value === null || value === undefined ? null : convert(value));
}

function presentValueConverter(type: ColumnType): (value: unknown) => Cell {
  if (type === "BOOLEAN") return Boolean;
  if (type === "UUID") return plainText;
  if (isNumeric(type)) return toNumber;
  return ["DATE", "TIME", "TIMESTAMP", "TIMESTAMPTZ"].includes(type) ? toTimeText : toText;
}

/** Text that is not a number stays text. DuckDB then converts or refuses it. */
function toNumber(value: unknown): Cell {
  if (typeof value === "number") return value;
  if (typeof value === "string" || typeof value === "bigint") return exactNumber(String(value));
  const number = Number(value);
  return Number.isNaN(number) ? plainText(value) : number;
}

/** Removes the "+0" that JavaScript writes before a year after 9999. DuckDB cannot read it. */
const toTimeText = (value: unknown) =>
  (value instanceof Date ? value.toISOString() : plainText(value)).replace(/^\+0*/, "");

const toText = (value: unknown) =>
  isObjectRecord(value) ? exactJsonText(value) : plainText(value);
