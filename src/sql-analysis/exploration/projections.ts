/** Reads the select list of a saved query, and decides whether its shape can be explored. */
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

/** An expression of only these nodes shows its column in another form, but computes nothing. */
export const TRANSPARENT_CLASS =
  /^(Cast|Coalesce|Column|DataType|Identifier|Literal|SafeFunc|StrToDate|TimeToStr|TryCast|TsOrDsToDate|Type|Var)$/;

export interface SemanticProjection {
  /** The SELECT that does the work: the statement, or the one subquery that it wraps. */
  readonly root: SqlAstNode;
  readonly projections: readonly Projection[];
}

export interface Projection extends NamedProjection {
  /** Its name in the root. */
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
  // A LIMIT does no harm when it cut nothing off.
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

/** The one column of `alias` that the expression shows. */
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

/** What `t.* EXCEPT (…)` leaves out, in lower case. Nothing when that is not plain columns. */
export function exceptedColumnsOf(qualifiedStar: SqlAstNode): Set<string> | undefined {
  const names = allOrNone(children(child(qualifiedStar), "except"), (node) =>
    columnReferenceOf(node)?.name.toLowerCase(),
  );
  return names && new Set(names);
}

/** The columns of `alias` that a SELECT names anywhere outside its FROM. */
export function qualifiedReferencesOf(select: SqlAstNode, alias: string): string[] {
  return ["expressions", "where", "group", "order", "having", "qualify"]
    .flatMap((key) => children(select, key))
    .concat(children(select, "joins").flatMap((join) => children(join, "on")))
    .flatMap(allNodesOf)
    .flatMap((node) => columnReferenceOf(node) ?? [])
    .filter(({ qualifier }) => sameName(qualifier, alias))
    .map(({ name }) => name);
}

/** The bodies that are a single SELECT, by name in lower case. */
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

/** Only when there are some, and each has a name of its own. */
function namedProjectionsOf(select: SqlAstNode): NamedProjection[] | undefined {
  const named = allOrNone(children(select), projectionNameOf) ?? [];
  const names = new Set(named.map(({ outputName }) => outputName.toLowerCase()));
  return named.length > 0 && names.size === named.length ? named : undefined;
}
