/**
 * Functions that read the parse service's syntax trees. None of them is recursive: thousands of
 * conditions joined by OR make a tree that is thousands of levels deep.
 */
import { isPlainRecord } from "../base/untyped-values.ts";

export interface SqlAstNode {
  readonly class: string;
  /** Nodes, plain values and lists of both. `__meta` is the node's position. */
  readonly args: Readonly<Record<string, unknown>>;
}

/** Most functions here accept undefined, so that calls can be nested without checks in between. */
export type MaybeNode = SqlAstNode | undefined;

export function isSqlAstNode(value: unknown): value is SqlAstNode {
  return isPlainRecord(value) && typeof value.class === "string" && isPlainRecord(value.args);
}

export const asSqlNode = (value: unknown): MaybeNode => (isSqlAstNode(value) ? value : undefined);

/** The nodes in a list. A single node counts as a list of one. */
export function sqlNodeList(value: unknown): SqlAstNode[] {
  if (Array.isArray(value)) return value.filter(isSqlAstNode);
  return isSqlAstNode(value) ? [value] : [];
}

export const child = (node: MaybeNode, key = "this") => asSqlNode(node?.args[key]);

export const children = (node: MaybeNode, key = "expressions") => sqlNodeList(node?.args[key]);

export function textOf(node: MaybeNode, key = "this"): string | undefined {
  const value = node?.args[key];
  return typeof value === "string" ? value : undefined;
}

/** Whether any of these arguments is set. The service may send false or [] for an absent one. */
export function hasAny(node: MaybeNode, ...keys: readonly string[]): boolean {
  return keys.some((key) => {
    const value = node?.args[key];
    return Array.isArray(value) ? value.length > 0 : value != null && value !== false;
  });
}

export function childNodesOf(node: SqlAstNode): SqlAstNode[] {
  const found: SqlAstNode[] = [];
  for (const key in node.args) {
    const value = node.args[key];
    if (typeof value !== "object" || key === "__meta") continue;
    if (isSqlAstNode(value)) found.push(value);
    else if (Array.isArray(value)) {
      for (const item of value) if (isSqlAstNode(item)) found.push(item);
    }
  }
  return found;
}

/**
 * Visits the nodes depth first, in the order of their arguments. If `visit` returns false, the
 * nodes below are skipped.
 */
export function walkSqlAst(root: MaybeNode, visit: (node: SqlAstNode) => boolean | void): void {
  walkCarrying(root, true, (node) => visit(node) !== false || undefined);
}

/**
 * Like `walkSqlAst`, but passes a value down the tree: `carried` is what `visit` has returned for
 * the parent node. If `visit` returns undefined, the nodes below are skipped.
 */
export function walkCarrying<Carried>(
  root: MaybeNode,
  first: Carried,
  visit: (node: SqlAstNode, carried: Carried) => Carried | undefined,
): void {
  const waiting = root ? [root] : [];
  const handed = [first];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    const carried = visit(node, handed.pop()!);
    if (carried === undefined) continue;
    const below = childNodesOf(node);
    while (below.length > 0) {
      waiting.push(below.pop()!);
      handed.push(carried);
    }
  }
}

export function allNodesOf(root: MaybeNode): SqlAstNode[] {
  const nodes: SqlAstNode[] = [];
  walkSqlAst(root, (node) => void nodes.push(node));
  return nodes;
}

/** The outermost nodes that pass the test. Does not search the subqueries of `root`. */
export function findOwnNodes(root: MaybeNode, test: (node: SqlAstNode) => boolean): SqlAstNode[] {
  const found: SqlAstNode[] = [];
  walkSqlAst(root, (node) => {
    if (!test(node)) return node === root || !isQuery(node);
    found.push(node);
    return false;
  });
  return found;
}

export function stripParens(node: SqlAstNode): SqlAstNode;
export function stripParens(node: MaybeNode): MaybeNode;
export function stripParens(node: MaybeNode): MaybeNode {
  while (node?.class === "Paren" && child(node)) node = child(node);
  return node;
}

/** Splits `a AND (b AND c)` into the conditions `a`, `b` and `c`. */
export function splitConjuncts(condition: MaybeNode): SqlAstNode[] {
  return findOwnNodes(condition, (node) => node.class !== "And" && node.class !== "Paren");
}

export const isSetOperation = (node: MaybeNode) =>
  node?.class === "Union" || node?.class === "Intersect" || node?.class === "Except";

export const isQuery = (node: MaybeNode) =>
  node?.class === "Select" || node?.class === "Subquery" || isSetOperation(node);

export const isStringLiteral = (node: MaybeNode) =>
  node?.class === "Literal" && node.args.is_string === true;

export function identifierName(value: unknown): string | undefined {
  return isSqlAstNode(value) && value.class === "Identifier" ? textOf(value) : undefined;
}

export const isQuoted = (identifier: MaybeNode) => identifier?.args.quoted === true;

export interface ColumnReference {
  readonly name: string;
  readonly qualifier?: string | undefined;
}

/** Undefined if the node is not a column, and for `t.*`. */
export function columnReferenceOf(node: MaybeNode): ColumnReference | undefined {
  const name = node?.class === "Column" ? identifierName(node.args.this) : undefined;
  return name === undefined ? undefined : { name, qualifier: identifierName(node?.args.table) };
}

export const columnLabel = ({ name, qualifier }: ColumnReference) =>
  qualifier === undefined ? name : `${qualifier}.${name}`;

/** The identifiers of a table's or a column's dotted name, from left to right. */
export function namePartsOf(node: SqlAstNode): SqlAstNode[] {
  return ["catalog", "db", "table", "this"]
    .map((key) => child(node, key))
    .filter((part): part is SqlAstNode => identifierName(part) !== undefined);
}

export const tableNodeName = (table: SqlAstNode) =>
  namePartsOf(table).map(identifierName).join(".");

/** The alias of a table or subquery, or the name of a CTE. */
export const aliasOf = (relation: MaybeNode) => identifierName(child(child(relation, "alias")));

/** The expression of a select item, without its alias. */
export const unaliased = (item: SqlAstNode) => (item.class === "Alias" && child(item)) || item;

/** The select item that the number in `GROUP BY 2` or `ORDER BY 2` refers to. */
export function itemAtPosition(select: SqlAstNode, position: SqlAstNode): MaybeNode {
  if (position.class !== "Literal" || isStringLiteral(position)) return undefined;
  return children(select)[Number(position.args.this) - 1];
}

/** Whether the SELECT also returns subtotals. Their rows have NULL in the grouped columns. */
export function hasSubtotals(select: MaybeNode): boolean {
  const group = child(select, "group");
  return (
    hasAny(group, "rollup", "cube", "grouping_sets") ||
    children(group).some((key) => /^(Rollup|Cube|GroupingSets)$/.test(key.class))
  );
}

export const sameName = (one: string | undefined, other: string | undefined) =>
  one !== undefined && other !== undefined && one.toLowerCase() === other.toLowerCase();

/**
 * Gives some nodes other fingerprints than the usual ones, and returns undefined for all other
 * nodes. `of` returns the fingerprint of a node below `node`.
 */
type OwnFingerprint = (node: SqlAstNode, of: (below: MaybeNode) => string) => string | undefined;

/** Returns a text that is equal for two expressions with the same structure, wherever they are. */
export function structuralFingerprint(node: MaybeNode, own?: OwnFingerprint): string {
  return (node && structuralFingerprints(node, own).get(node)) ?? "";
}

/** The fingerprints of a node and of all nodes below it. */
export function structuralFingerprints(root: SqlAstNode, own?: OwnFingerprint) {
  const prints = new Map<SqlAstNode, string>();
  const of = (node: MaybeNode) => (node && prints.get(node)) ?? "";
  for (const node of allNodesOf(root).reverse()) {
    prints.set(node, own?.(node, of) ?? usualFingerprint(node, of));
  }
  return prints;
}

// Uses `+=` instead of `join`: JavaScript then stores references to the texts of the nodes below.
// Copies would fill the memory for a deep tree.
function usualFingerprint(node: SqlAstNode, of: (below: SqlAstNode) => string): string {
  let print = `(${node.class}`;
  for (const [key, value] of Object.entries(node.args)) {
    if (key === "__meta" || value == null || value === false) continue;
    if (Array.isArray(value)) {
      const items = sqlNodeList(value).reduce((all, item) => `${all}${all && ","}${of(item)}`, "");
      print += ` ${key}:[${items}]`;
    } else print += ` ${key}:${isSqlAstNode(value) ? of(value) : JSON.stringify(value)}`;
  }
  return `${print})`;
}
