/**
 * Finds the profile of a column, which lists the values that the column holds. Follows the column
 * through CTEs and derived tables to its entry in the catalogue.
 */
import type { DatasetColumn } from "../../../sql/dataset-catalog.ts";
import { onlyOne } from "../../only-one.ts";
import { findPhysicalColumn } from "../../scopes/catalog-tables.ts";
import {
  hasKnownColumns,
  type QueryScope,
  resolveColumnPrefix,
  type ScopeTable,
  unqualifiedColumnCandidates,
} from "../../scopes/scope.ts";
import { normalizeSqlTypeName } from "../../scopes/type-names.ts";
import {
  child,
  childNodesOf,
  children,
  columnLabel,
  type ColumnReference,
  columnReferenceOf,
  hasAny,
  hasSubtotals,
  identifierName,
  type MaybeNode,
  sameName,
  type SqlAstNode,
  stripParens,
  unaliased,
} from "../../syntax-tree.ts";

const MAX_TRACE_DEPTH = 16;
const MAX_PROFILED_VALUES = 50;

export interface ColumnProfile {
  /** The column as the query writes it, with its qualifier. */
  readonly label: string;
  readonly valueKind: "boolean" | "number" | "string" | "other";
  /** All values in the column, except NULL. */
  readonly values: readonly string[];
  readonly profiledOn: string;
  readonly nulls: "none" | "some" | "all" | "unknown";
  readonly nullPercentage: number | undefined;
  /** The table and its column, if the query reads them through a CTE or a derived table. */
  readonly source?: string;
}

export function traceColumnProfile(
  written: ColumnReference,
  innermost: QueryScope,
): ColumnProfile | undefined {
  let [reference, scope, isNullable] = [written, innermost, false];
  for (let depth = 0; depth <= MAX_TRACE_DEPTH; depth++) {
    const relation = relationOf(reference, scope);
    const possible = reference.qualifier === undefined ? scope.relations : [relation];
    isNullable ||= possible.some((one) => one?.isNullable);
    if (relation?.dataset) {
      const column = findPhysicalColumn(relation.dataset.entry, reference.name);
      const profile = column && profileOf(column, columnLabel(written), isNullable);
      if (!profile || depth === 0) return profile;
      return { ...profile, source: `${relation.dataset.key}.${column.name}` };
    }
    const derived = relation?.cte?.derivedScope;
    const next = derived && outputColumnOf(derived, reference.name);
    if (!derived || !next) return undefined;
    isNullable ||= hasSubtotals(derived.select);
    [reference, scope] = [next, derived];
  }
  return undefined;
}

/** Returns a column that is written as `name` or `table.name`, but not one with a longer name. */
export function plainReferenceOf(node: MaybeNode): ColumnReference | undefined {
  return hasAny(node, "db", "catalog") ? undefined : columnReferenceOf(node);
}

function relationOf(
  { name, qualifier }: ColumnReference,
  scope: QueryScope,
): ScopeTable | undefined {
  if (qualifier !== undefined) return resolveColumnPrefix(qualifier, scope);
  const { relations } = scope;
  if (relations.length === 1) return relations[0];
  return relations.every(hasKnownColumns)
    ? onlyOne(unqualifiedColumnCandidates(name, relations))
    : undefined;
}

/** The column that a SELECT returns unchanged under this name. Undefined for a computed value. */
function outputColumnOf({ select }: QueryScope, name: string): ColumnReference | undefined {
  const items = children(select);
  const named = items.filter((item) =>
    sameName(identifierName(item.args.alias) ?? columnReferenceOf(item)?.name, name),
  );
  if (named.length > 0) {
    return named.length === 1 ? plainReferenceOf(stripParens(unaliased(named[0]!))) : undefined;
  }
  const item = onlyOne(items.filter(starOf));
  if (!item || childNodesOf(starOf(item)!).length > 0) return undefined;
  return { name, qualifier: identifierName(item.args.table) };
}

function starOf(item: SqlAstNode): MaybeNode {
  const node = item.class === "Column" ? child(item) : item;
  return node?.class === "Star" ? node : undefined;
}

/** Undefined if the column's statistics are incomplete or contradict each other. */
function profileOf(
  { type, statistics }: DatasetColumn,
  label: string,
  isNullable: boolean,
): ColumnProfile | undefined {
  const {
    distinctValues,
    enumValues: values,
    nullPercentage: share,
    lastUpdated,
  } = statistics ?? {};
  const profiledOn = /^\d{4}-\d{2}-\d{2}/.exec(lastUpdated ?? "")?.[0];
  const isComplete =
    Array.isArray(values) &&
    values.length === distinctValues &&
    values.length <= MAX_PROFILED_VALUES &&
    values.every((value) => typeof value === "string") &&
    new Set(values).size === values.length;
  if (!profiledOn || !isComplete || (values.length === 0) !== (share === 100)) return undefined;

  const nullPercentage =
    typeof share === "number" && 0 <= share && share <= 100 ? share : undefined;
  const nulls = nullsOf(nullPercentage, isNullable);
  return { label, valueKind: valueKindOf(type), values, profiledOn, nulls, nullPercentage };
}

function nullsOf(percentage: number | undefined, isNullable: boolean): ColumnProfile["nulls"] {
  if (percentage === undefined) return "unknown";
  if (percentage === 0) return isNullable ? "unknown" : "none";
  return percentage === 100 ? "all" : "some";
}

function valueKindOf(declared: string): ColumnProfile["valueKind"] {
  const type = normalizeSqlTypeName(declared);
  if (type === "boolean" || type === "number") return type;
  // Comparisons ignore the trailing spaces of CHAR columns, so their values are not compared here.
  const isPadded = /^\s*(char|nchar|bpchar|character)\b(?!\s+varying)/i.test(declared);
  return type === "string" && !isPadded ? "string" : "other";
}
