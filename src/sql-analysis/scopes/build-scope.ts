/** Turns the syntax tree of a statement into scopes, one for each SELECT. */
import { expressionLabel } from "../calls.ts";
import {
  aliasOf,
  child,
  childNodesOf,
  children,
  hasAny,
  identifierName,
  isQuery,
  isSetOperation,
  type MaybeNode,
  type SqlAstNode,
  tableNodeName,
  textOf,
  walkCarrying,
} from "../syntax-tree.ts";
import type { CatalogTables } from "./catalog-tables.ts";
import { aliasColumnsOf, buildCteExport, buildUnnestExport, unknownExport } from "./exports.ts";
import {
  type CteExport,
  type QueryScope,
  resolveColumnPrefix,
  type ScopeJoin,
  type ScopeTable,
  type SelectAlias,
} from "./scope.ts";

/** What names in a FROM clause can refer to: datasets of the catalogue, and CTEs defined so far. */
interface Surroundings {
  readonly catalog: CatalogTables;
  readonly ctes: ReadonlyMap<string, CteExport>;
}

export function buildQueryScope(statement: SqlAstNode, catalog: CatalogTables): QueryScope {
  return scopeOf(statement, { catalog, ctes: new Map() }, undefined, undefined);
}

function scopeOf(
  given: SqlAstNode,
  inherited: Surroundings,
  origin: QueryScope["origin"],
  outer: QueryScope | undefined,
): QueryScope {
  const query = withoutParentheses(given);
  const select = query.class === "Select" ? query : undefined;
  const scope: QueryScope = {
    select,
    origin,
    outer,
    relations: [],
    cteExports: new Map(),
    childScopes: [],
    selectAliases: children(select).flatMap(selectAliasOf),
  };
  if (!isQuery(query)) return scope;

  const around = addCtes(child(query, "with"), scope, inherited);
  if (select === undefined) {
    for (const operand of operandsOf(query)) {
      scope.childScopes.push(scopeOf(operand, around, origin, outer));
    }
    return scope;
  }
  addFromItem(child(child(select, "from")), undefined, scope, around);
  addJoins(select, 0, scope, around);
  for (const lateral of children(select, "laterals"))
    addFromItem(lateral, undefined, scope, around);
  for (const expression of expressionsOf(select, scope)) addSubqueries(expression, scope, around);
  return scope;
}

function withoutParentheses(query: SqlAstNode): SqlAstNode {
  const inner = query.class === "Subquery" && !hasAny(query, "with") ? child(query) : undefined;
  return inner ? withoutParentheses(inner) : query;
}

/**
 * The queries that UNION, INTERSECT or EXCEPT combines. A chain of them gives one flat list, so
 * that a long chain does not become a deep recursion.
 */
function operandsOf(query: SqlAstNode): SqlAstNode[] {
  const operands = children(query, "expression");
  let left = child(query);
  for (; isSetOperation(left) && !hasAny(left, "with"); left = child(left)) {
    operands.push(...children(left, "expression"));
  }
  return left ? [left, ...operands.reverse()] : operands.reverse();
}

function selectAliasOf(item: SqlAstNode, position: number): SelectAlias[] {
  if (item.class !== "Alias") return [];
  const written = child(item, "alias");
  const aliasIdentifier = written?.class === "Column" ? child(written) : written;
  const [alias, expression] = [identifierName(aliasIdentifier), child(item)];
  return alias && aliasIdentifier && expression
    ? [{ alias, aliasIdentifier, expression, position }]
    : [];
}

function addCtes(clause: MaybeNode, scope: QueryScope, inherited: Surroundings): Surroundings {
  if (clause === undefined) return inherited;
  const ctes = new Map(inherited.ctes);
  const around = { ...inherited, ctes };
  const definitions = children(clause).flatMap((cte) => {
    const [name, body] = [aliasOf(cte), child(cte)];
    return name !== undefined && body ? [{ cte, name, body }] : [];
  });
  if (hasAny(clause, "recursive")) {
    for (const { name } of definitions) ctes.set(name.toLowerCase(), unknownExport(name));
  }
  for (const { cte, name, body } of definitions) {
    const bodyScope = scopeOf(body, around, "cte", scope.outer);
    const exported = buildCteExport(name, cte, bodyScope, around.catalog.dialect);
    scope.childScopes.push(bodyScope);
    scope.cteExports.set(name.toLowerCase(), exported);
    ctes.set(name.toLowerCase(), exported);
  }
  return around;
}

/**
 * `owner` is a SELECT, or the first item of a join in parentheses. `start` is the index of its
 * first relation in `scope.relations`.
 */
function addJoins(owner: SqlAstNode, start: number, scope: QueryScope, around: Surroundings): void {
  for (const node of children(owner, "joins")) {
    const join = joinInfoOf(node);
    const first = scope.relations.length;
    addFromItem(child(node), join, scope, around);
    join.operands.push(...scope.relations.slice(start));
    for (const [index, relation] of join.operands.entries()) {
      relation.isNullable ||=
        join.side === "FULL" || join.side === (start + index < first ? "RIGHT" : "LEFT");
    }
  }
}

function joinInfoOf(join: SqlAstNode): ScopeJoin {
  const word = (key: string) => textOf(join, key)?.trim().toUpperCase() ?? "";
  return {
    on: child(join, "on"),
    kind: word("kind"),
    side: word("side"),
    method: word("method"),
    operands: [],
    using: children(join, "using").flatMap(
      (name) => identifierName(name) ?? identifierName(child(name)) ?? [],
    ),
  };
}

function addFromItem(
  node: MaybeNode,
  join: ScopeJoin | undefined,
  scope: QueryScope,
  around: Surroundings,
): void {
  if (node === undefined) return;
  const start = scope.relations.length;
  if (isJoinInParentheses(node)) {
    addFromItem(child(node), join, scope, around);
    if (aliasOf(node) !== undefined) scope.relations.push(opaqueRelation(node, scope));
  } else {
    const relation = relationOf(node, scope, around);
    scope.relations.push({ ...relation, ...(isReshaped(node) && reshaped(relation)), join });
  }
  addJoins(node, start, scope, around);
}

function isJoinInParentheses(node: MaybeNode): boolean {
  const inner = child(node);
  if (node?.class !== "Subquery" || inner === undefined || inner.class === "Select") return false;
  if (inner.class !== "Subquery") return !isQuery(inner);
  return hasAny(inner, "joins") || isJoinInParentheses(inner);
}

function relationOf(node: SqlAstNode, scope: QueryScope, around: Surroundings): ScopeTable {
  const name = node.class === "Table" ? identifierName(node.args.this) : undefined;
  if (name !== undefined) return tableReferenceOf(node, name, scope, around);
  if (node.class === "Subquery") return derivedTableOf(node, scope, around);

  for (const below of childNodesOf(node)) {
    if (below.class !== "Join") addSubqueries(below, scope, around);
  }
  if (node.class !== "Unnest") return opaqueRelation(node, scope);
  const given =
    aliasOf(node) ??
    aliasColumnsOf(node)[0] ??
    (expressionLabel(children(node)[0]) || `unnest_${scope.relations.length + 1}`);
  const cte = buildUnnestExport(given, node, scope, around.catalog.dialect);
  return { node, isNamed: false, name: given, cte };
}

function tableReferenceOf(
  node: SqlAstNode,
  name: string,
  scope: QueryScope,
  { catalog, ctes }: Surroundings,
): ScopeTable {
  const db = identifierName(node.args.db);
  const project = identifierName(node.args.catalog);
  const table = { node, isNamed: true, name, db, catalog: project, alias: aliasOf(node) };
  const cte = db === undefined ? ctes.get(name.toLowerCase()) : undefined;
  if (cte) return { ...table, cte, isInheritedCte: !scope.cteExports.has(name.toLowerCase()) };

  const unresolvedMessage = catalog.unresolvedTableMessage(table);
  const dataset = unresolvedMessage === undefined ? catalog.find(tableNodeName(node)) : undefined;
  // In BigQuery and Redshift, `FROM o.items` unnests a column of the relation `o`.
  const unnestsPaths = catalog.dialect === "bigquery" || catalog.dialect === "redshift";
  if (!dataset && unnestsPaths && resolveColumnPrefix(project ?? db, scope)?.alias !== undefined) {
    return opaqueRelation(node, scope);
  }
  const isSystemTable = catalog.isSystemTable(tableNodeName(node), dataset);
  const isUnknown = dataset === undefined && (!isSystemTable || unresolvedMessage !== undefined);
  return { ...table, dataset, unresolvedMessage, isUnknown, isSystemTable };
}

function derivedTableOf(node: SqlAstNode, scope: QueryScope, around: Surroundings): ScopeTable {
  const { dialect } = around.catalog;
  // Only DuckDB lets a derived table read the relations to its left without the word LATERAL.
  const outer =
    dialect === "duckdb"
      ? { ...scope, relations: [...scope.relations], selectAliases: [] }
      : scope.outer;
  const body = scopeOf(node, around, "derived-table", outer);
  scope.childScopes.push(body);
  const name = aliasOf(node) ?? `__subquery_${scope.relations.length + 1}`;
  return { node, isNamed: false, name, cte: buildCteExport(name, node, body, dialect) };
}

function opaqueRelation(node: SqlAstNode, scope: QueryScope): ScopeTable {
  const name = aliasOf(node) ?? `__relation_${scope.relations.length + 1}`;
  return { node, isNamed: false, name, cte: unknownExport(name) };
}

/** Whether the columns differ from those of the table, because of new names or a PIVOT. */
function isReshaped(node: SqlAstNode): boolean {
  const isRenamed = node.class === "Table" && aliasColumnsOf(node).length > 0;
  return isRenamed || hasAny(node, "pivots");
}

function reshaped({ node, name, alias }: ScopeTable) {
  const lastAlias = aliasOf(children(node, "pivots").at(-1)) ?? alias;
  return { alias: lastAlias, dataset: undefined, cte: unknownExport(lastAlias ?? name) };
}

function expressionsOf(select: SqlAstNode, scope: QueryScope): SqlAstNode[] {
  return [
    ...children(select),
    ...scope.relations.flatMap(({ join }) => join?.on ?? []),
    ...["where", "group", "having", "qualify", "order"].flatMap((key) => children(select, key)),
  ];
}

function addSubqueries(expression: SqlAstNode, scope: QueryScope, around: Surroundings): void {
  walkCarrying(expression, expression, (node, parent) => {
    if (!isQuery(node)) return node;
    const isIn = parent.class === "In" && child(parent, "query") === node;
    scope.childScopes.push(scopeOf(node, around, isIn ? "in-subquery" : "scalar-subquery", scope));
    return undefined;
  });
}
