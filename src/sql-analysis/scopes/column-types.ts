/**
 * Infers the type of an expression from literals, casts, the catalogue and a few functions. In all
 * other cases the type is "unknown".
 */
import type { DatasetCatalogEntry } from "../../sql/dataset-catalog.ts";
import { functionCallView, type FunctionView } from "../calls.ts";
import { sqlLspDebug } from "../diagnostics.ts";
import { onlyOne } from "../only-one.ts";
import {
  child,
  children,
  isStringLiteral,
  type MaybeNode,
  type SqlAstNode,
  textOf,
} from "../syntax-tree.ts";
import {
  catalogFieldType,
  fieldUnderKey,
  findByName,
  findPhysicalColumn,
} from "./catalog-tables.ts";
import {
  columnUseOf,
  type QueryScope,
  scopeChainOf,
  type ScopeTable,
  unqualifiedColumnCandidates,
} from "./scope.ts";
import {
  isDateLike,
  normalizeSqlTypeName,
  type SqlValueType,
  typeFromColumnName,
} from "./type-names.ts";

/**
 * Recurses into operands, branches and arguments with the same scope and dialect. "unknown" means
 * that the evidence is missing or contradictory, not that the expression is invalid.
 * `exportedTypeOf` relies on this: it tries the declared type only after getting "unknown".
 */
export function inferExpressionType(
  node: MaybeNode,
  scope: QueryScope,
  dialect: string | undefined,
): SqlValueType {
  // Binds the scope and dialect, so that `inferFunctionResultType` can type arguments without
  // receiving either.
  const typeOf = (below: MaybeNode) => inferExpressionType(below, scope, dialect);
  const unified = (branches: readonly MaybeNode[]) => {
    const values = branches.filter((branch) => branch !== undefined && branch.class !== "Null");
    // A string literal takes the type of the other branches, as in `COALESCE(ends, '9999-12-31')`.
    const others = values.filter((value) => !isStringLiteral(value));
    // If every branch is a string literal, the literals themselves decide the type.
    const types = new Set((others.length > 0 ? others : values).map(typeOf));
    // Branches of unknown type do not block a result: a number beside an unknown gives "number",
    // while a number beside a date gives "unknown".
    return onlyOne([...types].filter((type) => type !== "unknown")) ?? "unknown";
  };

  switch (node?.class) {
    case "Column":
      return inferColumnType(node, scope);
    case "Literal":
      return literalType(node, dialect);
    case "Paren":
    case "Alias":
      return typeOf(child(node));
    case "Var":
      return "string";
    case "Array":
    case "ArrayAgg":
      return "array";
    case "Interval":
      return "interval";
    case "Sub":
    case "Minus": {
      const operands = [typeOf(child(node)), typeOf(child(node, "expression"))];
      // Two date-like operands give the span between them. A mixed pair, such as a date minus a
      // number, matches neither test and stays "unknown".
      if (operands.every(isDateLike)) return "interval";
      return operands.every((type) => type === "number") ? "number" : "unknown";
    }
    case "Case":
      return unified(caseResultsOf(node));
    case "If":
      return unified([child(node, "true"), child(node, "false")]);
    case "Coalesce":
      return unified([child(node), ...children(node)]);
    case "Cast":
      return normalizeSqlTypeName(textOf(child(node, "to")));
    default: {
      const call = functionCallView(node);
      return call ? inferFunctionResultType(call, typeOf) : "unknown";
    }
  }
}

/** The expressions after THEN and ELSE. */
export const caseResultsOf = (node: SqlAstNode) => [
  ...children(node, "ifs").flatMap((when) => children(when, "true")),
  ...children(node, "default"),
];

/** The type of a column as written in the catalogue. */
export function declaredColumnType(column: MaybeNode, scope: QueryScope): string | undefined {
  // The catalogue type describes the whole column, so a path to one of its fields, as in
  // `o.address.city`, gets no type here.
  const use = column && columnUseOf(column, scope);
  if (!use || use.hasPath) return undefined;
  if (use.qualifier !== undefined) return use.relation && declaredTypeIn(use.relation, use.name);
  // Searches from the inside out and stops at the first scope with a candidate, since an inner
  // column hides an outer one. If two relations of that scope have the name, the result is
  // undefined, even if an outer scope has a single match.
  const nearest = scopeChainOf(scope)
    .map(({ relations }) => unqualifiedColumnCandidates(use.name, relations))
    .find((candidates) => candidates.length > 0);
  const relation = onlyOne(nearest ?? []);
  return relation && declaredTypeIn(relation, use.name);
}

/**
 * A CTE column that the query computes has no declared type, so the result can be undefined
 * although the column exists.
 */
export function declaredTypeIn({ cte, dataset }: ScopeTable, name: string): string | undefined {
  if (cte) return findByName(cte.exportedColumns, name)?.declaredType;
  return dataset && catalogFieldType(dataset.entry, name);
}

function inferColumnType(column: SqlAstNode, scope: QueryScope): SqlValueType {
  const use = columnUseOf(column, scope);
  if (!use || use.hasPath) return "unknown";
  // Without a qualifier, the column gets a type only if this scope reads a single relation. Unlike
  // `declaredColumnType`, this does not search the enclosing scopes for an unqualified name.
  const relation = use.qualifier === undefined ? onlyOne(scope.relations) : use.relation;
  if (relation === undefined) return "unknown";
  const { cte, dataset } = relation;
  if (cte) return findByName(cte.exportedColumns, use.name)?.type ?? "unknown";
  return dataset ? catalogColumnType(dataset.entry, use.name) : typeFromColumnName(use.name);
}

function catalogColumnType(entry: DatasetCatalogEntry, name: string): SqlValueType {
  // A physical column wins over a dimension, and an empty type falls through to the next source.
  // Dimensions and measures are matched by their exact key here.
  const declared =
    findPhysicalColumn(entry, name)?.type || fieldUnderKey(entry.dimensions, name)?.type;
  if (declared) return normalizeSqlTypeName(declared);
  const measured = fieldUnderKey(entry.measures, name)?.type;
  if (!measured) return typeFromColumnName(name);
  // A measure may state its aggregation instead of an SQL type: `count` gives "number", whereas
  // other texts are normalised as type names.
  return /^(sum|count|avg|min|max)$/i.test(measured) ? "number" : normalizeSqlTypeName(measured);
}

function literalType(literal: SqlAstNode, dialect: string | undefined): SqlValueType {
  // The parse service sends numbers as texts. They get no type, since `active = 1` can be valid.
  if (!isStringLiteral(literal))
    return typeof literal.args.this === "number" ? "number" : "unknown";
  const value = textOf(literal) ?? "";
  if (dialect === "postgres" || dialect === "redshift") return "string";
  // Only the shape is tested, so '2024-99-99' also counts as a date. '2024-01-31 10:15' becomes a
  // timestamp below, but '2024-01-31 10' remains a string.
  if (/^\d{4}-\d{2}-\d{2}$/.test(value)) return "date";
  return /^\d{4}-\d{2}-\d{2}[ T]\d{2}:\d{2}(:\d{2}(\.\d+)?)?$/.test(value) ? "timestamp" : "string";
}

function inferFunctionResultType(
  call: FunctionView,
  typeOf: (node: MaybeNode) => SqlValueType,
): SqlValueType {
  const name = call.name.toUpperCase();
  if (name === "CURRENT_DATE") return "date";
  if (/^(CURRENT_TIMESTAMP|TIMESTAMP_(ADD|SUB|TRUNC))$/.test(name)) return "timestamp";
  if (/^(CURRENT_DATETIME|DATETIME_(ADD|SUB|TRUNC))$/.test(name)) return "datetime";
  if (/^((DATE|TIMESTAMP|DATETIME)_DIFF|EXTRACT|COUNT|SUM|AVG)$/.test(name)) return "number";
  // These return one of their argument's values, so `MAX(day)` has the type of `day`.
  if (/^(MIN|MAX|NULLIF)$/.test(name)) return typeOf(call.args[0]);
  if (/^DATE_(ADD|SUB|TRUNC)$/.test(name)) {
    const first = typeOf(call.args[0]);
    // A timestamp argument keeps its type. If the first argument is not date-like, or its type is
    // unknown, the result is "date".
    return isDateLike(first) ? first : "date";
  }
  // This branch only logs the call. The result is still "unknown".
  if (/^(DATE|TIMESTAMP|DATETIME|TIME)$/.test(name)) {
    sqlLspDebug("[sql-lsp] Unhandled date-like function type", { function: name });
  }
  return "unknown";
}
