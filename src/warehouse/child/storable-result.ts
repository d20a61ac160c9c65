/**
 * Mends the columns that the export would refuse or damage in the form in which a driver gives them. Only
 * the file is concerned: the fields that main is told stay the driver's.
 */
import { PgTypeOids } from "../../shared/pg-type-oids.ts";
import type { ResultField } from "../ipc-protocol.ts";
import { mapRows } from "../row-slices.ts";
import { isoOfSeconds } from "./bigquery/values.ts";
import type { QueryExecutionResult } from "./driver.ts";

interface Mend {
  readonly dataTypeID?: number;
  /** For texts; other values stay. */
  readonly text?: (text: string) => unknown;
}

export const storableBigQueryResult = (result: QueryExecutionResult) =>
  mendColumns(result, ({ dataTypeID }, at) => {
    // A repeated column has the type of its elements.
    const holdsLists = result.rows.some((row) => Array.isArray(row[at]));
    if (holdsLists && dataTypeID !== PgTypeOids.JSON) return { dataTypeID: PgTypeOids.TEXT };
    if (dataTypeID === PgTypeOids.BOOL) return { text: (text) => text === "true" };
    return dataTypeID === PgTypeOids.TIMESTAMPTZ ? { text: isoOfSeconds } : {};
  });

export const storableSnowflakeResult = (result: QueryExecutionResult) =>
  mendColumns(result, ({ dataTypeID, nativeType }) => {
    // The SDK calls every 64-bit float "real".
    if (dataTypeID === PgTypeOids.FLOAT4) return { dataTypeID: PgTypeOids.FLOAT8 };
    // It has been parsed already: the text "7" must not be read once more, as a number.
    return nativeType === "variant" ? { text: (text) => JSON.stringify(text) } : {};
  });

async function mendColumns(
  result: QueryExecutionResult,
  mendOf: (field: ResultField, at: number) => Mend,
): Promise<QueryExecutionResult> {
  const mends = result.fields.map(mendOf);
  const fields = result.fields.map((field, at) => ({
    ...field,
    dataTypeID: mends[at]?.dataTypeID ?? field.dataTypeID,
  }));
  if (mends.every(({ text }) => text === undefined)) return { ...result, fields };
  const mendValue = (value: unknown, at: number) =>
    typeof value === "string" ? (mends[at]?.text?.(value) ?? value) : value;
  return { ...result, fields, rows: await mapRows(result.rows, (row) => row.map(mendValue)) };
}
