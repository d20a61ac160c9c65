/** Reads the select list of a saved query, and decides whether the query can be explored. */
import {
  aliasOf,
  allNodesOf,
  child,
  children,
  columnReferenceOf,
  hasAny,
  hasSubtotals,
  identifierName,
  type MaybeNode,
  sameName,
  type SqlAstNode,
  textOf,
} from "../syntax-tree.ts";

/** The nodes that show a column in another form, such as a cast, but do not compute anything. */
export const TRANSPARENT_CLASS =
  /^(Cast|Coalesce|Column|DataType|Identifier|Literal|SafeFunc|StrToDate|TimeToStr|TryCast|TsOrDsToDate|Type|Var)$/;

export interface SemanticProjection {
  /**
   * The SELECT that computes the result: the statement itself, or a subquery that it just wraps.
   */
  readonly root: SqlAstNode;
  readonly projections: readonly Projection[];
}

export interface Projection extends NamedProjection {
  /** The name of the column in `root`. The outer SELECT may have renamed it. */
  readonly semanticName: string;
}

interface NamedProjection {
  readonly outputName: string;
  readonly value: SqlAstNode;
}

export function semanticProjectionOf(statement: SqlAstNode): SemanticProjection | undefined {
  const outer = namedProjectionsOf(statement);
  if (outer === undefined) return undefined;
  const source = fromItemOf(statement);
  if (source?.class !== "Subquery") {
    const projections = outer.map((item) => ({ ...item, semanticName: item.outputName }));
    return { root: statement, projections };
  }

  const [alias, root] = [aliasOf(source), child(source)];
  const onlyWraps =
    statement.class === "Select" &&
    !hasAny(statement, "where", "group", "order", "joins", "with", "distinct", "limit") &&
    !hasAny(statement, "having", "qualify", "offset", "into", "locks");
  if (!onlyWraps || alias === undefined || root?.class !== "Select") return undefined;
  const inner = namedProjectionsOf(root) ?? [];
  const projections = allOrNone(outer, ({ outputName, value }) => {
    const column = transparentColumnOf(value, alias);
    const source = inner.find((item) => sameName(item.outputName, column));
    return source && { outputName, semanticName: source.outputName, value: source.value };
  });
  return projections && { root, projections };
}

export function isUnsupportedExplorationStructure(root: SqlAstNode, rowCount: number): boolean {
  const group = child(root, "group");
  if (root.class !== "Select" || (group && hasOtherArguments(group, "expressions"))) return true;
  if (hasSubtotals(root)) return true;
  if (hasAny(root, "distinct", "having", "qualify", "offset", "into", "locks")) return true;
  if (!hasAny(root, "limit")) return false;
  // A LIMIT is allowed if it has not cut off any rows.
  const limit = child(root, "limit");
  const count = limit?.class === "Limit" ? child(limit, "expression") : undefined;
  const rows = count?.class === "Literal" ? Number(textOf(count)) : NaN;
  return hasAny(root, "order") || !Number.isSafeInteger(rows) || rows < 1 || rowCount >= rows;
}

export const fromItemOf = (select: MaybeNode) => child(child(select, "from"));

export function hasOtherArguments(node: SqlAstNode, ...known: readonly string[]): boolean {
  return Object.keys(node.args).some(
    (key) => key !== "__meta" && !known.includes(key) && hasAny(node, key),
  );
}

export function projectionNameOf(item: SqlAstNode): NamedProjection | undefined {
  const isAlias = item.class === "Alias";
  const outputName = isAlias ? identifierName(item.args.alias) : columnReferenceOf(item)?.name;
  const value = isAlias ? child(item) : item;
  return outputName !== undefined && value ? { outputName, value } : undefined;
}

/**
 * The column of `alias` that the expression shows. Undefined if the expression uses other columns
 * too, or computes anything.
 */
export function transparentColumnOf(value: SqlAstNode, alias: string): string | undefined {
  const nodes = allNodesOf(value);
  const columns = nodes.flatMap((node) => columnReferenceOf(node) ?? []);
  const first = columns[0]?.name;
  const isTransparent =
    nodes.every((node) => TRANSPARENT_CLASS.test(node.class)) &&
    columns.every(({ name, qualifier }) => sameName(qualifier, alias) && sameName(name, first));
  return isTransparent ? first : undefined;
}

export function isQualifiedStar(item: SqlAstNode, alias: string): boolean {
  const isStar = item.class === "Column" && child(item)?.class === "Star";
  return isStar && sameName(identifierName(item.args.table), alias);
}

/**
 * The columns that `t.* EXCEPT (…)` leaves out, in lower case. Undefined if it lists expressions.
 */
export function exceptedColumnsOf(qualifiedStar: SqlAstNode): Set<string> | undefined {
  const names = allOrNone(children(child(qualifiedStar), "except"), (node) =>
    columnReferenceOf(node)?.name.toLowerCase(),
  );
  return names && new Set(names);
}

/** The columns that the SELECT uses of the relation with this alias, also in join conditions. */
export function qualifiedReferencesOf(select: SqlAstNode, alias: string): string[] {
  return ["expressions", "where", "group", "order", "having", "qualify"]
    .flatMap((key) => children(select, key))
    .concat(children(select, "joins").flatMap((join) => children(join, "on")))
    .flatMap(allNodesOf)
    .flatMap((node) => columnReferenceOf(node) ?? [])
    .filter(({ qualifier }) => sameName(qualifier, alias))
    .map(({ name }) => name);
}

/** The CTEs that consist of one SELECT, by name in lower case. */
export function cteMapOf(select: MaybeNode): ReadonlyMap<string, SqlAstNode> {
  return new Map(
    children(child(select, "with")).flatMap((cte) => {
      const [name, body] = [aliasOf(cte), child(cte)];
      return name !== undefined && body?.class === "Select"
        ? [[name.toLowerCase(), body] as const]
        : [];
    }),
  );
}

export function allOrNone<Item, Result>(
  items: readonly Item[],
  convert: (item: Item, index: number) => Result | undefined,
): Result[] | undefined {
  const results = items.map(convert);
  return results.every((result) => result !== undefined) ? results : undefined;
}

/** The select items with their names. Undefined if an item has no name, or two have the same. */
function namedProjectionsOf(select: SqlAstNode): NamedProjection[] | undefined {
  const named = allOrNone(children(select), projectionNameOf) ?? [];
  const names = new Set(named.map(({ outputName }) => outputName.toLowerCase()));
  return named.length > 0 && names.size === named.length ? named : undefined;
}
