/** Reports the columns of a grouped SELECT that are neither grouped nor aggregated. */
import { cachedSqlDialectReference } from "../../sql/catalogs/dialect-reference.ts";
import {
  aggregateCallName,
  functionCallView,
  isNamedCall,
  likelyCallName,
  mayAggregate,
  methodCallOf,
  writtenCallView,
} from "../calls.ts";
import { Severity } from "../diagnostics.ts";
import { collectColumns, hasLateralAliases } from "../scopes/read-columns.ts";
import {
  columnUseOf,
  hasKnownColumns,
  type QueryScope,
  scopeChainOf,
  type ScopeTable,
  unqualifiedColumnCandidates,
} from "../scopes/scope.ts";
import {
  child,
  children,
  columnLabel,
  columnReferenceOf,
  findOwnNodes,
  hasAny,
  identifierName,
  itemAtPosition,
  type MaybeNode,
  namePartsOf,
  sameName,
  type SqlAstNode,
  structuralFingerprint,
  structuralFingerprints,
  textOf,
  unaliased,
  walkSqlAst,
} from "../syntax-tree.ts";
import { nodesOfClass, rangeOf, type RuleContext } from "./context.ts";

/** Nodes that can wrap an aggregate call and belong to it, as in `SUM(a) FILTER (WHERE b)`. */
const AGGREGATE_WRAPPER = /^(Filter|WithinGroup|IgnoreNulls|RespectNulls)$/;
const SUBTOTALS = /^(Rollup|Cube|GroupingSets)$/;

export function checkGroupByColumns(context: RuleContext): void {
  for (const { node: select, scope } of nodesOfClass(context, "Select")) {
    const group = child(select, "group");
    const hasPlainKey = children(group).some((key) => !SUBTOTALS.test(key.class));
    if (!group || !hasPlainKey || hasAny(group, "all")) continue;
    const grouped = groupedExpressionsOf(select, group).map((key) =>
      structuralFingerprint(key, looseFingerprint),
    );
    for (const [position, item] of children(select).entries()) {
      const value = unaliased(item);
      const column = ungroupedColumnsOf(context, value, grouped).find(
        (node) => !isConstantInGroup(context, node, grouped, scope, position),
      );
      if (column === undefined) continue;
      const name = columnLabel(columnReferenceOf(column)!);
      context.report(
        Severity.Error,
        rangeOf(context, column, name),
        value.class === "Window"
          ? `Window expression references '${name}' which is neither grouped nor aggregated in this SELECT scope`
          : `Column '${selectExpressionLabel(item)}' must appear in the GROUP BY clause or be used in an aggregate function`,
      );
    }
  }
}

/** The GROUP BY keys, and the select items that they refer to by position or alias. */
function groupedExpressionsOf(select: SqlAstNode, group: SqlAstNode): SqlAstNode[] {
  const isKey = (node: SqlAstNode) =>
    !SUBTOTALS.test(node.class) && !/^(Group|Tuple|Paren)$/.test(node.class);
  return findOwnNodes(group, isKey).flatMap((key) => {
    const name = columnReferenceOf(key)?.name;
    const named = children(select).filter((item) =>
      sameName(identifierName(item.args.alias), name),
    );
    return [itemAtPosition(select, key) ?? key, ...named].map(unaliased);
  });
}

/** A fingerprint that ignores qualifiers, parentheses and the case of names. */
function looseFingerprint(node: SqlAstNode, of: (below: MaybeNode) => string): string | undefined {
  if (node.class === "Column" || node.class === "Paren") return of(child(node));
  if (node.class === "Identifier" || node.class === "Var") return textOf(node)?.toLowerCase();
  if (!isNamedCall(node)) return undefined;
  return `${likelyCallName(node)}(${children(node).map(of).join()})`;
}

function ungroupedColumnsOf(context: RuleContext, value: SqlAstNode, grouped: readonly string[]) {
  const prints = structuralFingerprints(value, looseFingerprint);
  // A function with OVER, or one called as a method, does not aggregate the groups of this SELECT.
  const notAggregates = new Set<MaybeNode>();
  walkSqlAst(value, (node) => {
    const isAround = notAggregates.has(node) && AGGREGATE_WRAPPER.test(node.class);
    notAggregates.add(node.class === "Window" || isAround ? child(node) : methodCallOf(node));
  });
  const isGroupedOrAggregated = (node: SqlAstNode) =>
    grouped.includes(prints.get(node)!) || (!notAggregates.has(node) && isAggregate(context, node));
  return collectColumns(value, context.aggregateNames, isGroupedOrAggregated).map(
    ({ expression }) => expression,
  );
}

function isAggregate(context: RuleContext, node: MaybeNode): boolean {
  if (node === undefined || node.class === "Column" || node.class === "Literal") return false;
  if (node.class === "Filter" || node.class === "WithinGroup") return true;
  if (AGGREGATE_WRAPPER.test(node.class)) return isAggregate(context, child(node));
  if (aggregateCallName(node, context.aggregateNames) !== undefined) return true;
  const name = writtenCallView(node, context.sql)?.name ?? likelyCallName(node);
  if (mayAggregate(name, context.aggregateNames)) return true;
  // A function that is missing in the dialect's catalog may be an aggregate, so it counts as one.
  const known = cachedSqlDialectReference(context.dialect)?.functions ?? [];
  return isNamedCall(node) && !known.some((one) => sameName(one.name, name));
}

/**
 * Whether a column that is no GROUP BY key still has one value per group: it is a field of a
 * grouped column, a column of an enclosing query, or the alias of an earlier select item.
 */
function isConstantInGroup(
  { dialect }: RuleContext,
  column: SqlAstNode,
  grouped: readonly string[],
  scope: QueryScope,
  position: number,
): boolean {
  const { relation, qualifier, name } = columnUseOf(column, scope)!;
  if (namePartsOf(column).some((part) => grouped.includes(textOf(part)!.toLowerCase())))
    return true;
  if (relation) return !scope.relations.includes(relation);
  if (qualifier !== undefined) return false;
  const hasColumn = (relations: readonly ScopeTable[]) =>
    unqualifiedColumnCandidates(name, relations).length > 0;
  const outerRelations = scopeChainOf(scope.outer).flatMap(({ relations }) => relations);
  const mayBeOuterColumn = hasColumn(outerRelations) || !outerRelations.every(hasKnownColumns);
  if (mayBeOuterColumn && !hasColumn(scope.relations)) return true;
  return (
    hasLateralAliases(dialect) &&
    scope.selectAliases.some((one) => one.position < position && sameName(one.alias, name))
  );
}

function selectExpressionLabel(item: SqlAstNode): string {
  const column = columnReferenceOf(item);
  if (column) return columnLabel(column);
  return identifierName(item.args.alias) ?? functionCallView(item)?.name ?? item.class;
}
