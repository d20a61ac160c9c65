/** Which Parquet column a PostgreSQL type OID gets, and what the database is handed for a value of it. */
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

/** What does not read as a number stays text, for the database to convert or refuse. */
function toNumber(value: unknown): Cell {
  if (typeof value === "number") return value;
  if (typeof value === "string" || typeof value === "bigint") return exactNumber(String(value));
  const number = Number(value);
  return Number.isNaN(number) ? plainText(value) : number;
}

/** JavaScript's form of a year after 9999, "+010000", is not the database's. */
const toTimeText = (value: unknown) =>
  (value instanceof Date ? value.toISOString() : plainText(value)).replace(/^\+0*/, "");

const toText = (value: unknown) =>
  isObjectRecord(value) ? exactJsonText(value) : plainText(value);
