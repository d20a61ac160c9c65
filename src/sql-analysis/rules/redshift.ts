/** Finds SQL that can be parsed, but that Redshift refuses or handles wrongly. */
import { isDistinctCall, writtenCallView } from "../calls.ts";
import { Severity } from "../diagnostics.ts";
import { caseResultsOf, declaredColumnType } from "../scopes/column-types.ts";
import {
  child,
  children,
  columnReferenceOf,
  findOwnNodes,
  hasAny,
  isQuoted,
  isSetOperation,
  isStringLiteral,
  type SqlAstNode,
  structuralFingerprint,
  textOf,
} from "../syntax-tree.ts";
import { firstTextRange, nodePosition } from "../text-ranges.ts";
import { keywordRange, nodesOfClass, rangeOf, type RuleContext } from "./context.ts";

/**
 * Each exported check goes through the nodes of one statement, looks for a shape that Redshift
 * rejects or mishandles, and passes its findings to context.report. Function calls are found with
 * callsTo by their name, other constructs with nodesOfClass or by their place in the tree. The two
 * checks on ordered-set aggregates share the helpers at the end, which collect the WITHIN GROUP
 * nodes, name them and find their range. None of the checks looks at the dialect, so the caller
 * must run them for Redshift only.
 */
const JSON_PATH_FUNCTION = /^JSON_EXTRACT_PATH(_TEXT)?$/;
/**
 * JSON_EXTRACT_PATH and JSON_EXTRACT_PATH_TEXT match both patterns, so both JSON checks can report
 * the same call.
 */
const JSON_TEXT_FUNCTION =
  /^(JSON_EXTRACT_(PATH|PATH_TEXT|ARRAY_ELEMENT_TEXT)|JSON_ARRAY_LENGTH|IS_VALID_JSON(_ARRAY)?)$/;

/**
 * Maps the class of the node inside WITHIN GROUP to the name used in Redshift. The name appears in
 * messages and is also what orderedSetRange looks for in the SQL, so it has to be the written
 * keyword.
 */
const ORDERED_SET_AGGREGATES = new Map([
  ["PercentileCont", "PERCENTILE_CONT"],
  ["PercentileDisc", "PERCENTILE_DISC"],
  ["GroupConcat", "LISTAGG"],
  ["ApproxQuantile", "APPROXIMATE PERCENTILE_DISC"],
]);

export function checkRedshiftSuperJsonFunctions(context: RuleContext): void {
  for (const { node, scope, name, args } of callsTo(context, JSON_TEXT_FUNCTION)) {
    // Only the first argument, which holds the JSON, is looked at. If its declared type is not
    // known, the empty fallback does not match and nothing is reported.
    if (!/super/i.test(declaredColumnType(args[0], scope) ?? "")) continue;
    context.report(
      Severity.Error,
      rangeOf(context, node, name),
      `${name} does not work on SUPER columns. Use dot notation (col.key), bracket notation (col['key']), or cast with JSON_SERIALIZE() first.`,
    );
  }
}

export function checkRedshiftJsonPathQuotes(context: RuleContext): void {
  for (const { node, name, args } of callsTo(context, JSON_PATH_FUNCTION)) {
    // The first argument is skipped because it is the JSON itself, where a quoted column name is
    // correct.
    for (const argument of args.slice(1)) {
      const key = columnReferenceOf(argument)?.name;
      // Double quotes make a name, so "city" arrives as a quoted column reference. An unquoted
      // reference may be a real column that holds the key, and is left alone.
      if (key === undefined || !isQuoted(child(argument))) continue;
      context.report(
        Severity.Error,
        rangeOf(context, node, name),
        `${name} path arguments require single quotes, not double quotes. Use '${key}' instead of "${key}".`,
      );
    }
  }
}

export function checkRedshiftWithinGroupOrdering(context: RuleContext): void {
  const orderingOf = (node: SqlAstNode) => structuralFingerprint(child(node, "expression"));
  for (const { node: select } of nodesOfClass(context, "Select")) {
    const [first, ...later] = collectWithinGroups(select);
    if (first === undefined) continue;
    // The first ordering is the standard for the others, whichever is more frequent. The orderings
    // a, b, b give two findings, and a, b, a gives one.
    for (const node of later.filter((other) => orderingOf(other) !== orderingOf(first))) {
      const name = orderedSetAggregateName(node);
      context.report(
        Severity.Error,
        orderedSetRange(context, node),
        `Redshift requires all WITHIN GROUP (ORDER BY ...) clauses in a SELECT to use the same ordering. ${name} conflicts with ${orderedSetAggregateName(first)}. Move one into a subquery or CTE.`,
      );
    }
  }
}

export function checkRedshiftArrayAgg(context: RuleContext): void {
  for (const { node } of nodesOfClass(context, "ArrayAgg")) {
    context.report(
      Severity.Error,
      rangeOf(context, node, "ARRAY_AGG", "array_agg"),
      "Redshift does not support ARRAY_AGG. Use LISTAGG(expr, ',') WITHIN GROUP (ORDER BY col) for string aggregation. Note: LISTAGG returns a VARCHAR string, not an array.",
    );
  }
}

export function checkRedshiftOrderedSetWithCountDistinct(context: RuleContext): void {
  const isCountDistinct = (node: SqlAstNode) => node.class === "Count" && isDistinctCall(node);
  for (const { node: select } of nodesOfClass(context, "Select")) {
    const [first] = collectWithinGroups(select);
    // Only the first WITHIN GROUP is reported, so a SELECT gets a single finding however many such
    // aggregates it has.
    if (first === undefined || findOwnNodes(select, isCountDistinct).length === 0) continue;
    const name = orderedSetAggregateName(first);
    context.report(
      Severity.Error,
      orderedSetRange(context, first),
      `Redshift does not support ${name} with COUNT DISTINCT. Split into separate CTEs.`,
      { data: { actionType: "refactorPercentileContWithCountDistinct" } },
    );
  }
}

export function checkRedshiftColonNotation(context: RuleContext): void {
  for (const { node } of nodesOfClass(context, "JSONExtract")) {
    // Other ways to read JSON can give the same node class. The flag marks the ones written with a
    // colon.
    if (!hasAny(node, "variant_extract")) continue;
    const column = columnReferenceOf(child(node))?.name ?? "col";
    // For data:a.b the keys are a and b, which leads to the advice JSON_EXTRACT_PATH_TEXT(data,
    // 'a', 'b'). Steps that are not keys, and keys without text, are dropped.
    const found = children(child(node, "expression")).flatMap((step) =>
      step.class === "JSONPathKey" ? (textOf(step) ?? []) : [],
    );
    const keys = found.length > 0 ? found : ["key"];
    const written = `${column}:${keys.join(".")}`;
    // `written` is put together from the tree and can differ from the SQL, for example where a
    // step was dropped. The column name is the second text to search for.
    context.report(
      Severity.Error,
      firstTextRange(context.sql, [written, column], context.claimed),
      `Redshift does not support Snowflake-style colon notation (${written}). Use JSON_EXTRACT_PATH_TEXT(${column}, '${keys.join("', '")}') instead.`,
    );
  }
}

export function checkRedshiftCaseLiterals(context: RuleContext): void {
  for (const { node } of nodesOfClass(context, "Case")) {
    // One bare string among the results is enough, even if the others are cast.
    if (!caseResultsOf(node).some(isStringLiteral)) continue;
    context.report(
      Severity.Warning,
      keywordRange(context, node, "CASE"),
      `Redshift CASE expressions require explicit type casts on string literals to avoid "failed to find conversion function from unknown to text" errors. Cast string values: CASE WHEN x THEN 'Yes'::VARCHAR ELSE 'No'::VARCHAR END.`,
    );
  }
}

export function checkRedshiftSetOperationLimit(context: RuleContext): void {
  // Only a bare SELECT is looked into, as an operand in parentheses has another class. The right
  // operand goes before the left, so that the reversal below works: for A UNION B UNION C the
  // operands come as C, (A UNION B), B, A, and reversed as A, B, C.
  const limits = context.nodes
    .filter(({ node }) => isSetOperation(node))
    .flatMap(({ node }) => [child(node, "expression"), child(node)])
    .flatMap((operand) => (operand?.class === "Select" ? children(operand, "limit") : []));
  // The tree has the last operation first. Reversed, the findings are in the order of the SQL.
  for (const limit of limits.reverse()) {
    context.report(
      Severity.Error,
      keywordRange(context, limit, "LIMIT"),
      "Redshift requires parentheses around individual SELECT statements that use LIMIT within UNION ALL. Wrap each SELECT in parentheses: (SELECT ... LIMIT n) UNION ALL (SELECT ... LIMIT n).",
    );
  }
}

export function checkRedshiftConcatLiterals(context: RuleContext): void {
  for (const { node, name, args } of callsTo(context, /^CONCAT$/)) {
    // A literal with a cast is a cast node and not a string literal, so `' '::VARCHAR` passes.
    if (!args.some(isStringLiteral)) continue;
    context.report(
      Severity.Warning,
      rangeOf(context, node, name),
      "Redshift CONCAT() fails when arguments are bare string literals (type 'unknown'). Use the || operator instead: e.g., col1 || ' ' || col2. Alternatively, cast literals: CONCAT(col1, ' '::VARCHAR, col2).",
    );
  }
}

/**
 * Pairs each matching node and its scope with the name and arguments of the call. The names are
 * tested as they are, so a pattern without the i flag matches only the case it is written in.
 */
function callsTo({ nodes, sql }: RuleContext, names: RegExp) {
  return nodes.flatMap((scoped) => {
    const call = writtenCallView(scoped.node, sql);
    return call && names.test(call.name) ? [{ ...scoped, ...call }] : [];
  });
}

const collectWithinGroups = (select: SqlAstNode) =>
  findOwnNodes(select, (node) => node.class === "WithinGroup");

/** The service sends no position for LISTAGG, so the keyword is searched for in the SQL. */
function orderedSetRange(context: RuleContext, withinGroup: SqlAstNode) {
  const name = orderedSetAggregateName(withinGroup);
  return nodePosition(withinGroup)
    ? rangeOf(context, withinGroup, name)
    : keywordRange(context, withinGroup, name);
}

function orderedSetAggregateName(withinGroup: SqlAstNode): string {
  // A class that is not in the map is named by the class itself, so the message still has a name.
  const name = child(withinGroup)?.class ?? "aggregate";
  return ORDERED_SET_AGGREGATES.get(name) ?? name;
}
