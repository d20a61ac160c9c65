/** Columns: where their values stand in a vendor's record, which values they keep, and their names. */
import { isObjectRecord, stringOrNull } from "../../../base/untyped-values.ts";
import type { DcpSchemaField, DcpTabularSchema } from "../../contract/source-definition.ts";
import type { DcpFieldType } from "../../contract/vocabularies.ts";

/** Vendors write one type in different ways. `read` gives null for what it cannot use. */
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
/** The vendor's own text, unparsed. */
export const timestampText: CellType = { type: "timestamp", read: stringOrNull };
/** A text, which the vendor may send as a number. */
export const identifier: CellType = {
  type: "string",
  read: (value) => (Number.isFinite(value) ? String(value) : stringOrNull(value)),
};

/** `from` names the members that lead to the value, joined by dots. */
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

/** Follows own members only, and gives null where the path ends early. */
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

/** Every column may be null, except those of the key and those in `alwaysSet`. */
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

/** For columns that are found at run time: all may be null, and none is a key. */
export function derivedSchema(
  columns: ReadonlyArray<Pick<DcpSchemaField, "name" | "type">>,
): DcpTabularSchema {
  return { fields: columns.map(({ name, type }) => ({ name, type, nullable: true })) };
}

/**
 * Names the columns of one table, from left to right. An empty wish becomes `column_` and the
 * position; one that is taken gets the first free suffix from `_2` on.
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
