/** Describes table columns: their names, types, and where a vendor's record has their values. */
import { isObjectRecord, stringOrNull } from "../../../base/untyped-values.ts";
import type { DcpSchemaField, DcpTabularSchema } from "../../contract/source-definition.ts";
import type { DcpFieldType } from "../../contract/vocabularies.ts";

/** A column type. `read` converts a vendor's value, and returns null if it has another type. */
export interface CellType {
  readonly type: DcpFieldType;
  readonly read: (value: unknown) => unknown;
}

export interface Column extends CellType {
  readonly name: string;
  readonly path: readonly string[];
  readonly description?: string;
}

export const text: CellType = { type: "string", read: stringOrNull };
export const flag: CellType = {
  type: "boolean",
  read: (value) => (typeof value === "boolean" ? value : null),
};
export const json: CellType = {
  type: "json",
  read: (value) => (isObjectRecord(value) ? value : null),
};
export const integer: CellType = { type: "integer", read: integerOrNull };
/** A number, or a text that converts to one. */
export const numeric: CellType = { type: "number", read: numberOrNull };
/** The vendor's text, which is not parsed. */
export const timestampText: CellType = { type: "timestamp", read: stringOrNull };
/** Always a text, even if the vendor sends a number. */
export const identifier: CellType = {
  type: "string",
  read: (value) => (Number.isFinite(value) ? String(value) : stringOrNull(value)),
};

/** `from` is the path of the value in a record, such as `version.number`. */
export function column(name: string, cell: CellType, from = name): Column {
  return { ...cell, name, path: from.split(".") };
}

export function described(name: string, cell: CellType, description: string, from = name): Column {
  return { ...column(name, cell, from), description };
}

export function readRow(columns: readonly Column[], record: unknown): Record<string, unknown> {
  const row: Record<string, unknown> = {};
  for (const { name, path, read } of columns) row[name] = read(valueAt(record, ...path));
  return row;
}

/** Returns null if the path does not exist. Ignores inherited properties. */
export function valueAt(record: unknown, ...path: readonly string[]): unknown {
  let value = record;
  for (const name of path) {
    value = isObjectRecord(value) && Object.hasOwn(value, name) ? value[name] : null;
  }
  return value ?? null;
}

export function numberOrNull(value: unknown): number | null {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : null;
}

export function integerOrNull(value: unknown): unknown {
  return Number.isInteger(value) ? value : null;
}

/** All columns are nullable, except for those of the primary key and those in `alwaysSet`. */
export function declaredSchema(
  columns: readonly Column[],
  primaryKey: readonly string[],
  alwaysSet: readonly string[] = [],
): DcpTabularSchema {
  const fields = columns.map(({ name, type, description }) => ({
    name,
    type,
    nullable: !primaryKey.includes(name) && !alwaysSet.includes(name),
    ...(description !== undefined && { description }),
  }));
  return { fields, primaryKey };
}

/** The schema for columns known only at run time: all are nullable, without a primary key. */
export function derivedSchema(
  columns: ReadonlyArray<Pick<DcpSchemaField, "name" | "type">>,
): DcpTabularSchema {
  return { fields: columns.map(({ name, type }) => ({ name, type, nullable: true })) };
}

/**
 * Returns a function that gives each column of a table a unique name, from left to right. An empty
 * name becomes `column_` and the position. A name that is taken gets the first free suffix, from
 * `_2` on.
 */
export function columnNamer(): (wish: string) => string {
  const lastSuffixes = new Map<string, number>();
  return (wish) => {
    const base = wish || `column_${lastSuffixes.size + 1}`;
    let name = base;
    let suffix = lastSuffixes.get(base) ?? 1;
    while (lastSuffixes.has(name)) name = `${base}_${++suffix}`;
    lastSuffixes.set(name, 1).set(base, suffix);
    return name;
  };
}
