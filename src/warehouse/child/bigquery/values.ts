/** Converts BigQuery's types and rows. BigQuery sends every scalar as text. */
import { isObjectRecord } from "../../../base/untyped-values.ts";
import { PgTypeOids } from "../../../shared/pg-type-oids.ts";
import { mapRows } from "../../row-slices.ts";
import { isoOfSeconds, JSON_ARRAY_OID, typeOidLookup } from "../driver.ts";

export interface BigQueryField {
  readonly name: string;
  /** For a repeated field, the type of its elements. */
  readonly type: string;
  readonly mode?: string;
  readonly fields?: readonly BigQueryField[];
}

export interface BigQueryRow {
  readonly f: readonly { readonly v?: unknown }[];
}

export const bigQueryTypeOids = typeOidLookup({
  [PgTypeOids.TEXT]: ["STRING", "GEOGRAPHY", "RANGE"],
  [PgTypeOids.BYTEA]: ["BYTES"],
  [PgTypeOids.INT8]: ["INTEGER", "INT64"],
  [PgTypeOids.FLOAT8]: ["FLOAT", "FLOAT64"],
  [PgTypeOids.NUMERIC]: ["NUMERIC", "BIGNUMERIC"],
  [PgTypeOids.BOOL]: ["BOOLEAN", "BOOL"],
  [PgTypeOids.TIMESTAMPTZ]: ["TIMESTAMP"],
  [PgTypeOids.DATE]: ["DATE"],
  [PgTypeOids.TIME]: ["TIME"],
  [PgTypeOids.TIMESTAMP]: ["DATETIME"],
  [PgTypeOids.JSON]: ["RECORD", "STRUCT", "JSON"],
  [JSON_ARRAY_OID]: ["ARRAY"],
  [PgTypeOids.INTERVAL]: ["INTERVAL"],
});

export const decodeBigQueryRows = (
  rows: readonly BigQueryRow[],
  fields: readonly BigQueryField[],
) => mapRows(rows, ({ f }) => f.map(({ v }, at) => decodeCell(v, fields[at])));

function decodeCell(value: unknown, field: BigQueryField | undefined): unknown {
  if (field === undefined || !isObjectRecord(value)) return value ?? null;
  if (field.type === "RECORD" && "f" in value) {
    const cells = value["f"] as BigQueryRow["f"];
    return Object.fromEntries(
      (field.fields ?? []).map((member, at) => [member.name, decodeInner(cells[at]?.v, member)]),
    );
  }
  if (field.mode !== "REPEATED" || !Array.isArray(value)) return value;
  const element = { ...field, mode: "NULLABLE" };
  return value.map((item: unknown) =>
    decodeInner(isObjectRecord(item) && "v" in item ? item["v"] : item, element),
  );
}

/**
 * Decodes a value inside a list or a record. These are stored as text without types, so a timestamp
 * must become readable here.
 */
function decodeInner(value: unknown, field: BigQueryField): unknown {
  const decoded = decodeCell(value, field);
  return field.type === "TIMESTAMP" && typeof decoded === "string"
    ? isoOfTimestamp(decoded)
    : decoded;
}

/** Makes an ISO time of BigQuery's microseconds, or of seconds as a float, such as "1.7E9". */
export const isoOfTimestamp = (sent: string): string =>
  isoOfSeconds(/^-?\d+$/.test(sent) ? `${sent}E-6` : sent);
