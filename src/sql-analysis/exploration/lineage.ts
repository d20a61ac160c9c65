/**
 * Traces the tables in a query's FROM through subqueries and chains of CTEs to documented datasets.
 * The result is undefined if anything is ambiguous or has an unsupported form.
 */
import { onlyOne } from "../only-one.ts";
import {
  aliasOf,
  allNodesOf,
  child,
  children,
  columnReferenceOf,
  hasAny,
  identifierName,
  type MaybeNode,
  sameName,
  type SqlAstNode,
  tableNodeName,
  textOf,
} from "../syntax-tree.ts";
import { deriveJoinPaths, equalityOf, type JoinPath } from "./join-paths.ts";
import { layerOver, showsAllThatIsRead } from "./layers.ts";
import {
  bindTable,
  type ExplorationCatalogSnapshot,
  type LineageTable,
  plainColumnOf,
  type ProjectionLineage,
  resolveColumnDimension,
  visibleColumn,
  visibleNameOf,
} from "./lineage-tables.ts";
import {
  allOrNone,
  cteMapOf,
  exceptedColumnsOf,
  fromItemOf,
  isQualifiedStar,
  projectionNameOf,
} from "./projections.ts";

export interface TableLineage {
  /** The tables of FROM first, then the joined ones. */
  readonly tables: readonly LineageTable[];
  readonly joinPaths: readonly JoinPath[];
}

interface Sources {
  readonly snapshots: readonly ExplorationCatalogSnapshot[];
  readonly ctes: ReadonlyMap<string, SqlAstNode>;
  /** The CTEs that are being traced at the moment. A CTE that reads itself is not supported. */
  readonly inProgress: readonly SqlAstNode[];
}

export function resolveTableLineage(
  root: SqlAstNode,
  snapshots: readonly ExplorationCatalogSnapshot[],
): TableLineage | undefined {
  const sources = { snapshots, ctes: cteMapOf(root), inProgress: [] };
  const relations = relationsOf(root);
  const only = onlyOne(relations);
  if (only && cteBodyOf(only, sources.ctes)) {
    const lineage = resolveCteLineage(only, sources);
    const alias = visibleNameOf(only);
    return lineage && { ...lineage, tables: lineage.tables.map((table) => ({ ...table, alias })) };
  }
  const tables = allOrNone(relations, (relation) => resolveSource(relation, root, sources)) ?? [];
  const aliases = new Set(tables.map(({ alias }) => alias.toLowerCase()));
  if (tables.length === 0 || aliases.size < tables.length) return undefined;
  const joinPaths = deriveJoinPaths(root, tables);
  return joinPaths && { tables, joinPaths };
}

export function lineageFailureOf(root: SqlAstNode) {
  const [relations, ctes] = [relationsOf(root), cteMapOf(root)];
  if (relations.some((node) => node.class === "Subquery")) return "ProjectionLineageUnresolved";
  return relations.some((node) => cteBodyOf(node, ctes))
    ? "CteLineageUnresolved"
    : "TableLineageUnresolved";
}

/** The items of FROM and JOIN. Empty unless all of them are tables or subqueries. */
function relationsOf(select: SqlAstNode): SqlAstNode[] {
  const items = [fromItemOf(select), ...children(select, "joins").map((join) => child(join))];
  return (
    allOrNone(items, (item) => (/^(Table|Subquery)$/.test(item?.class ?? "") ? item : undefined)) ??
    []
  );
}

function cteBodyOf(node: MaybeNode, ctes: Sources["ctes"]): MaybeNode {
  const name = node?.class === "Table" ? tableNodeName(node) : undefined;
  return name === undefined || name.includes(".") ? undefined : ctes.get(name.toLowerCase());
}

/** Traces an item of FROM or JOIN to a dataset. Undefined if the item reads several datasets. */
function resolveSource(
  node: MaybeNode,
  reader: SqlAstNode,
  sources: Sources,
): LineageTable | undefined {
  if (node === undefined) return undefined;
  const isSubquery = node.class === "Subquery";
  const select = isSubquery ? child(node) : cteBodyOf(node, sources.ctes);
  if (select === undefined) return bindTable(node, sources.snapshots);
  const alias = isSubquery ? aliasOf(node) : visibleNameOf(node);
  if (alias === undefined || select.class !== "Select") return undefined;

  if (!isSubquery && cteBodyOf(fromItemOf(select), sources.ctes)) {
    const table = onlyOne(resolveCteLineage(node, sources)?.tables ?? []);
    return table && { ...table, alias };
  }
  const base = bindTable(fromItemOf(select), sources.snapshots);
  return base && layerOver(base, { select, alias, reader });
}

/** `reference` is the node of the table name that refers to the CTE. */
function resolveCteLineage(reference: SqlAstNode, outer: Sources): TableLineage | undefined {
  const body = cteBodyOf(reference, outer.ctes);
  const from = fromItemOf(body);
  if (!body || from?.class !== "Table" || outer.inProgress.includes(body)) return undefined;
  const shape = shapeOf(body);
  if (shape === undefined) return undefined;

  const sources = { ...outer, inProgress: [...outer.inProgress, body] };
  const base = baseRelationOf(from, sources);
  if (base === undefined) return undefined;
  const layer = { select: body, alias: tableNodeName(reference), reader: body };
  if (shape === "join") return resolveJoinCte(base, layer, sources);
  if (shape === "window" && !showsWindowColumns(base.tables, body)) return undefined;

  const requireAll = shape === "filter";
  const tables = allOrNone(base.tables, (table) =>
    requireAll && !showsAllThatIsRead(table, body)
      ? undefined
      : layerOver({ ...table, alias: visibleNameOf(from) }, { ...layer, requireAll }),
  );
  return tables && { tables, joinPaths: base.joinPaths };
}

function baseRelationOf(from: SqlAstNode, sources: Sources): TableLineage | undefined {
  if (cteBodyOf(from, sources.ctes)) return resolveCteLineage(from, sources);
  const table = bindTable(from, sources.snapshots);
  return table && { tables: [table], joinPaths: [] };
}

/**
 * Tells whether a CTE only filters rows, makes one join, or keeps the first row of each partition.
 * Undefined for any other CTE.
 */
function shapeOf(body: SqlAstNode): "filter" | "join" | "window" | undefined {
  const doesMore =
    hasAny(body, "group", "distinct", "with", "having", "limit", "offset") ||
    hasAny(body, "into", "locks", "order", "windows");
  if (doesMore) return undefined;
  if (!hasAny(body, "joins", "qualify")) return "filter";
  if (hasAny(body, "where")) return undefined;
  if (!hasAny(body, "qualify")) return children(body, "joins").length === 1 ? "join" : undefined;
  return !hasAny(body, "joins") && keepsFirstRows(body) ? "window" : undefined;
}

/** Whether the query has the form `SELECT ROW_NUMBER() OVER (…) AS n … QUALIFY n = 1`. */
function keepsFirstRows(body: SqlAstNode): boolean {
  const isRowNumber = (item: SqlAstNode) =>
    item.class === "Alias" &&
    child(item)?.class === "Window" &&
    child(child(item))?.class === "RowNumber";
  const name = identifierName(onlyOne(children(body).filter(isRowNumber))?.args.alias);
  const condition = child(child(body, "qualify"));
  const sides = condition?.class === "EQ" ? [child(condition), child(condition, "expression")] : [];
  return (
    sides.some((side) => side?.class === "Literal" && textOf(side) === "1") &&
    sides.map(columnReferenceOf).some((side) => !side?.qualifier && sameName(side?.name, name))
  );
}

function showsWindowColumns(tables: readonly LineageTable[], body: SqlAstNode): boolean {
  const window = children(body)
    .flatMap(allNodesOf)
    .find((node) => node.class === "Window");
  return allNodesOf(window)
    .flatMap((node) => columnReferenceOf(node) ?? [])
    .every(({ name }) => tables.some((table) => visibleColumn(table, name)));
}

function resolveJoinCte(
  base: TableLineage,
  layer: { readonly select: SqlAstNode; readonly alias: string; readonly reader: SqlAstNode },
  sources: Sources,
): TableLineage | undefined {
  const { select, alias } = layer;
  const join = children(select, "joins")[0]!;
  const joined = child(join)?.class === "Table" && resolveSource(child(join), select, sources);
  if (!joined) return undefined;
  const tables = [...base.tables, joined];
  const paths = deriveJoinPaths(select, tables);
  const first = layerOver(tables[0]!, layer);
  const injected = injectionMapOf(select, join, tables);
  if (!paths || !first || !injected) return undefined;
  return {
    tables: tables.map((table, index) => {
      const names = injected.get(table)!;
      const lineage =
        index === 0 ? first.projectionLineage : joinedLineageOf(table, select, tables);
      return {
        ...table,
        alias,
        projectionLineage: lineage ?? table.projectionLineage,
        injectableColumns: names.has("*") ? table.injectableColumns : names,
      };
    }),
    joinPaths: [...base.joinPaths, ...paths],
  };
}

/** For each table, the names of the CTE's columns that come from it, or "*" for all its columns. */
function injectionMapOf(select: SqlAstNode, join: SqlAstNode, tables: readonly LineageTable[]) {
  const names = new Map(tables.map((table) => [table, new Set<string>()]));
  for (const item of [...children(select), ...equalityOf(join)]) {
    const starred = tables.find(({ alias }) => isQualifiedStar(item, alias));
    const named = projectionNameOf(item);
    const table = starred ?? resolveColumnDimension(named?.value, tables)?.table;
    if (table === undefined) return undefined;
    names.get(table)!.add(named?.outputName.toLowerCase() ?? "*");
  }
  return names;
}

function joinedLineageOf(
  table: LineageTable,
  select: SqlAstNode,
  tables: readonly LineageTable[],
): ProjectionLineage | undefined {
  const explicitColumns = new Map<string, string>();
  let excluded: ReadonlySet<string> | undefined;
  for (const item of children(select)) {
    if (isQualifiedStar(item, table.alias)) excluded = exceptedColumnsOf(item) ?? excluded;
    const named = projectionNameOf(item);
    const resolved = resolveColumnDimension(named?.value, tables);
    if (named && resolved?.table === table) {
      explicitColumns.set(named.outputName.toLowerCase(), plainColumnOf(resolved.dimension)!);
    }
  }
  const exists = explicitColumns.size > 0 || excluded !== undefined;
  return exists ? { explicitColumns, passthroughExcludedColumns: excluded } : undefined;
}
