/** The data that each check gets, and functions that find the place of a finding in the SQL. */
import type { Severity, SqlAnalysisOptions, SqlDiagnostic, SqlRange } from "../diagnostics.ts";
import type { CatalogTables } from "../scopes/catalog-tables.ts";
import { qualifiedTableName, type QueryScope, type ScopeTable } from "../scopes/scope.ts";
import { allNodesOf, type MaybeNode, type SqlAstNode } from "../syntax-tree.ts";
import {
  type ClaimedOffsets,
  dottedNameRange,
  firstTextRange,
  nodeRange,
  offsetRange,
  ownPosition,
} from "../text-ranges.ts";

export interface RuleContext {
  /** All nodes of the statement, depth first, each with the scope of its SELECT. */
  readonly nodes: readonly ScopedNode[];
  /** All scopes of the statement, each before its children. */
  readonly scopes: readonly QueryScope[];
  readonly catalog: CatalogTables;
  readonly sql: string;
  /** The SQL in upper case, with comments and quoted texts blanked out. */
  readonly maskedSql: () => string;
  readonly dialect: string | undefined;
  readonly aggregateNames: ReadonlySet<string>;
  readonly options: SqlAnalysisOptions;
  readonly claimed: ClaimedOffsets;
  readonly report: (
    severity: Severity,
    range: SqlRange,
    message: string,
    more?: Partial<Pick<SqlDiagnostic, "source" | "code" | "data">>,
  ) => void;
}

export interface ScopedNode {
  readonly node: SqlAstNode;
  readonly scope: QueryScope;
}

export function nodesOfClass({ nodes }: RuleContext, name: string): ScopedNode[] {
  return nodes.filter(({ node }) => node.class === name);
}

/**
 * The place of the node, or else of the first node below it that has a position, or else of the
 * first of `texts` that occurs in the SQL.
 */
export function rangeOf(context: RuleContext, node: MaybeNode, ...texts: readonly string[]) {
  const { sql, claimed } = context;
  return (
    nodeRange(node, texts[0], sql) ??
    nodeRange(allNodesOf(node).find(ownPosition), undefined, sql) ??
    firstTextRange(sql, texts, claimed)
  );
}

export function tableRange({ sql, claimed }: RuleContext, table: ScopeTable): SqlRange {
  return (
    dottedNameRange(table.node, sql) ?? firstTextRange(sql, [qualifiedTableName(table)], claimed)
  );
}

/**
 * Finds the keyword of a node that has no position, such as CASE. Searches backwards from the first
 * node below it that has a position, because the query may use the keyword many times.
 */
export function keywordRange(context: RuleContext, node: SqlAstNode, keyword: string): SqlRange {
  const inside = allNodesOf(node);
  const placed = inside.findIndex((below) => ownPosition(below)?.start !== undefined);
  const before = context.maskedSql().slice(0, ownPosition(inside[placed])?.start ?? 0);
  const nesting = inside.slice(0, placed).filter((below) => below.class === node.class).length;
  const found = [...before.matchAll(new RegExp(`\\b${keyword}\\b`, "g"))].at(-nesting);
  return found
    ? offsetRange(context.sql, found.index, found.index + keyword.length)
    : firstTextRange(context.sql, [keyword, keyword.toLowerCase()], context.claimed);
}
