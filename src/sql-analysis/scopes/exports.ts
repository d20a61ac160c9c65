/** Finds the columns that a CTE, a derived table or an UNNEST offers to the query around it. */
import { isNamedCall, likelyCallName } from "../calls.ts";
import { onlyOne } from "../only-one.ts";
import {
  allNodesOf,
  child,
  children,
  columnReferenceOf,
  hasAny,
  identifierName,
  isStringLiteral,
  type MaybeNode,
  sameName,
  type SqlAstNode,
  stripParens,
  unaliased,
} from "../syntax-tree.ts";
import { findByName, physicalColumnsOf } from "./catalog-tables.ts";
import { declaredColumnType, inferExpressionType } from "./column-types.ts";
import {
  type CteExport,
  type ExportedColumn,
  hasKnownColumns,
  type QueryScope,
  readsUnknownTable,
  resolveColumnPrefix,
  type ScopeTable,
} from "./scope.ts";
import {
  arrayElementType,
  mayHaveFields,
  normalizeSqlTypeName,
  parseStructFields,
  typeFromColumnName,
} from "./type-names.ts";

/** Returns the record for a relation whose columns are unknown. */
export function unknownExport(cteName: string): CteExport {
  return { cteName, exportedColumns: [], hasSelectStar: true, hasUnknownSource: false };
}

/** `owner` is the CTE or subquery. Its alias may rename the columns, as in `t(a, b)`. */
export function buildCteExport(
  cteName: string,
  owner: SqlAstNode,
  body: QueryScope,
  dialect: string | undefined,
): CteExport {
  const scope = firstSelectScopeOf(body);
  if (scope === undefined) return unknownExport(cteName);
  const columns: ExportedColumn[] = [];
  // UNION BY NAME also returns the columns that only its later SELECTs have.
  let hasSelectStar = scope !== body && allNodesOf(owner).some((node) => hasAny(node, "by_name"));
  const isPostgres = dialect === "postgres" || dialect === "redshift";
  const newNames = aliasColumnsOf(owner);
  let hasUnknownName = false;
  for (const item of children(scope.select)) {
    if (!returnsManyColumns(item)) {
      const name = givenNameOf(item) ?? (isPostgres ? postgresNameOf(item) : "");
      hasUnknownName ||= name === undefined && columns.length >= newNames.length;
      columns.push({ name: name ?? "", ...exportedTypeOf(item, scope, dialect) });
      continue;
    }
    const expanded = starColumns(item, scope);
    hasSelectStar ||= expanded.length === 0;
    columns.push(...expanded.filter(({ name }) => !findByName(columns, name)));
  }

  for (const [position, name] of newNames.entries()) {
    // After a `*` that could not be expanded, the positions of the other columns are unknown.
    columns[position] = { type: "unknown", ...(!hasSelectStar && columns[position]), name };
  }
  return {
    cteName,
    exportedColumns: columns.filter(({ name }) => name !== ""),
    hasSelectStar: hasSelectStar || hasUnknownName,
    hasUnknownSource: readsUnknownTable(body),
    derivedScope: scope === body && newNames.length === 0 ? scope : undefined,
  };
}

export function buildUnnestExport(
  cteName: string,
  unnest: SqlAstNode,
  scope: QueryScope,
  dialect: string | undefined,
): CteExport {
  const declared = declaredColumnType(children(unnest)[0], scope) ?? "";
  const fields = parseStructFields(declared);
  const element = arrayElementType(declared);
  const listed = aliasColumnsOf(unnest);
  const names = [child(child(unnest, "alias")), child(unnest, "offset")].flatMap(
    (name) => identifierName(name) ?? [],
  );
  // Without a list of columns, engines other than BigQuery invent the column names.
  const hasKnownNames = dialect === "bigquery" || listed.length > 0;
  const hasKnownType = fields.length > 0 || (element !== undefined && !mayHaveFields(element));
  return {
    cteName,
    exportedColumns: [
      ...fields.map(declaredColumn),
      ...[...listed, ...names].map((name) => ({ name, type: "unknown" as const })),
    ],
    hasSelectStar: !(hasKnownNames && hasKnownType),
    hasUnknownSource: false,
  };
}

/** The column names in a relation's alias, such as `a` and `b` in `t(a, b)`. */
export function aliasColumnsOf(relation: SqlAstNode): string[] {
  return children(child(relation, "alias"), "columns").flatMap(
    (column) => identifierName(column) ?? identifierName(child(column)) ?? [],
  );
}

/** The scope of the first SELECT, because that one names the columns of a set operation. */
function firstSelectScopeOf(scope: QueryScope | undefined): QueryScope | undefined {
  if (scope === undefined || scope.select) return scope;
  return firstSelectScopeOf(scope.childScopes[scope.cteExports.size]);
}

const starOf = (item: SqlAstNode) =>
  [item, child(item), child(item, "expression")].find(
    (node) => node?.class === "Star" && /^(Star|Column|Dot)$/.test(item.class),
  );

function returnsManyColumns(item: SqlAstNode): boolean {
  return starOf(item) !== undefined || /^(COLUMNS|ALIASES|EXPLODE)$/.test(likelyCallName(item));
}

/** The columns that `*` or `t.*` stands for. Empty if they are not all known. */
function starColumns(item: SqlAstNode, scope: QueryScope): readonly ExportedColumn[] {
  const star = starOf(item);
  if (!star || item.class === "Dot" || hasAny(star, "rename")) return [];
  const relation =
    item === star
      ? onlyOne(scope.relations)
      : resolveColumnPrefix(identifierName(item.args.table), scope);
  const isListed = (key: string, name: string) =>
    children(star, key).some((listed) => sameName(givenNameOf(listed), name));
  return (relation ? columnsOf(relation) : [])
    .filter(({ name }) => !isListed("except", name))
    .map((column) =>
      isListed("replace", column.name) ? { name: column.name, type: "unknown" } : column,
    );
}

function columnsOf(relation: ScopeTable): readonly ExportedColumn[] {
  if (!hasKnownColumns(relation)) return [];
  const { cte, dataset } = relation;
  return cte?.exportedColumns ?? physicalColumnsOf(dataset!.entry).map(declaredColumn);
}

function declaredColumn({ name, type }: { name: string; type: string }): ExportedColumn {
  return { name, type: normalizeSqlTypeName(type), declaredType: type };
}

function exportedTypeOf(
  item: SqlAstNode,
  scope: QueryScope,
  dialect: string | undefined,
): Omit<ExportedColumn, "name"> {
  const value = unaliased(item);
  // The type of a string literal is uncertain: it may become a date in a UNION.
  if (isStringLiteral(value)) return { type: "unknown" };
  const declaredType = declaredColumnType(value, scope);
  const source = columnReferenceOf(value);
  let type = inferExpressionType(value, scope, dialect);
  if (type === "unknown" && declaredType) type = normalizeSqlTypeName(declaredType);
  // The name of a table's column hints at its type. The name of a CTE's column does not, since the
  // CTE may compute it: `day + 0 AS sold_date` may be a number.
  const readsTablesOnly = scope.relations.every(({ cte }) => cte === undefined);
  if (type === "unknown" && !declaredType && source && item !== value && readsTablesOnly) {
    type = typeFromColumnName(source.name);
  }
  return { type, declaredType };
}

function givenNameOf(item: MaybeNode): string | undefined {
  const node = stripParens(item);
  if (node?.class === "Alias")
    return identifierName(node.args.alias) ?? givenNameOf(child(node, "alias"));
  if (node?.class === "Dot") return identifierName(node.args.expression);
  return node?.class === "Cast" ? givenNameOf(child(node)) : columnReferenceOf(node)?.name;
}

/**
 * The name that PostgreSQL gives to an expression without an alias: that of its function or
 * keyword. Undefined if the function has several names, and the tree does not show which one the
 * query uses.
 */
function postgresNameOf(item: MaybeNode): string | undefined {
  if (item === undefined) return undefined;
  if (/^(Window|Filter|WithinGroup|Cast|Paren)$/.test(item.class))
    return postgresNameOf(child(item));
  if (/^(Literal|Null|Add|Sub|Mul|Div|DPipe)$/.test(item.class)) return "";
  const hasOneSpelling =
    isNamedCall(item) || /^(Count|Sum|Avg|Min|Max|RowNumber)$/.test(item.class);
  return hasOneSpelling ? likelyCallName(item).toLowerCase() : undefined;
}
