/** Reports comparisons of types that do not fit, and calls with a wrong number of arguments. */
import { expressionLabel, functionCallView } from "../calls.ts";
import { Severity, sqlLspDebug } from "../diagnostics.ts";
import { declaredColumnType, inferExpressionType } from "../scopes/column-types.ts";
import { joinsOf, type QueryScope } from "../scopes/scope.ts";
import {
  arrayElementType,
  isDateComparable,
  isDateLike,
  type SqlValueType,
} from "../scopes/type-names.ts";
import {
  child,
  findOwnNodes,
  isStringLiteral,
  type SqlAstNode,
  stripParens,
} from "../syntax-tree.ts";
import { nodePosition } from "../text-ranges.ts";
import { rangeOf, type RuleContext } from "./context.ts";

export const comparisonOperatorSymbols: ReadonlyMap<string, string> = new Map(
  Object.entries({ EQ: "=", NEQ: "!=", GT: ">", GTE: ">=", LT: "<", LTE: "<=" }),
);

export function checkComparisonTypes(context: RuleContext): void {
  const { dialect } = context;
  const joinComparisons = collectJoinComparisons(context);
  for (const { node, scope } of context.nodes) {
    const operator = comparisonOperatorSymbols.get(node.class);
    const [left, right] = operator ? [child(node), child(node, "expression")] : [];
    if (!operator || !left || !right) continue;
    const leftType = operandType(left, scope, dialect);
    const rightType = operandType(right, scope, dialect);
    const [leftLabel, rightLabel] = [expressionLabel(left), expressionLabel(right)];
    const details = { operator, leftLabel, leftType, rightLabel, rightType };

    const isInJoin = joinComparisons.has(node);
    const fitsInJoin = () =>
      areJoinable(leftType, rightType) ||
      (isStringLiteral(stripParens(left)) && takesStringLiteral(rightType, dialect)) ||
      (isStringLiteral(stripParens(right)) && takesStringLiteral(leftType, dialect));
    const reason = isInJoin
      ? fitsInJoin() && "compatible-join-comparison"
      : reasonToSkip(leftType, rightType);
    if (reason) {
      sqlLspDebug("[sql-lsp] Skipping comparison type check", { ...details, reason });
      continue;
    }

    const comparisonLabel = (
      leftLabel ? `${leftLabel} ${operator} ${rightLabel ?? ""}` : (rightLabel ?? "")
    ).trim();
    sqlLspDebug("[sql-lsp] Comparison type mismatch", { ...details, comparisonLabel });
    const placed = [node, left, right].find(nodePosition) ?? node;
    context.report(
      isInJoin ? Severity.Error : Severity.Warning,
      rangeOf(context, placed, leftLabel ?? "", comparisonLabel, rightLabel ?? "", operator),
      `Type mismatch in comparison: ${leftType} vs ${rightType}`,
    );
  }
}

export function checkArgumentCounts(context: RuleContext): void {
  for (const { node } of context.nodes) {
    const call = functionCallView(node);
    if (call === undefined) continue;
    const name = call.name.toUpperCase();
    const [min, max] = functionArgumentBounds(name, context.dialect);
    const count = call.args.length;
    if (min <= count && count <= max) continue;
    const range = max === Infinity ? `at least ${min}` : `${min}–${max}`;
    context.report(
      Severity.Error,
      rangeOf(context, node, call.name, name),
      `${name}() requires ${min === max ? `exactly ${min}` : range} argument${min === 1 ? "" : "s"}, but ${count} ${count === 1 ? "was" : "were"} provided`,
    );
  }
}

/**
 * `inferExpressionType` takes `INT[]` for a number, so this checks the declared type too. Otherwise
 * a join of such a column to an array would be reported.
 */
function operandType(operand: SqlAstNode, scope: QueryScope, dialect: string | undefined) {
  const type = inferExpressionType(operand, scope, dialect);
  if (type === "unknown") return type;
  return arrayElementType(declaredColumnType(operand, scope) ?? "") ? "array" : type;
}

function collectJoinComparisons({ scopes }: RuleContext) {
  return new Set(
    scopes
      .flatMap(joinsOf)
      .flatMap(({ join }) =>
        findOwnNodes(join.on, (node) => comparisonOperatorSymbols.has(node.class)),
      ),
  );
}

/**
 * Returns the reason why a comparison outside of a join is not reported. Undefined if it must be
 * reported, which is the case only when a time of day is compared with a date.
 */
function reasonToSkip(left: SqlValueType, right: SqlValueType): string | undefined {
  if (left === right) return "same-type";
  if (left === "unknown" || right === "unknown") return "unknown-type";
  if (!isDateLike(left) || !isDateLike(right)) return "non-date-like";
  return isDateComparable(left) && isDateComparable(right) ? "compatible-date-types" : undefined;
}

function areJoinable(left: SqlValueType, right: SqlValueType): boolean {
  const both = [left, right];
  if (left === right || both.includes("unknown")) return true;
  return both.some(isDateLike) ? both.every(isDateComparable) : !both.some(comparesOnlyWithItself);
}

/** Whether the engine converts a string literal that is compared with this type. Most do. */
function takesStringLiteral(type: SqlValueType, dialect: string | undefined): boolean {
  return !comparesOnlyWithItself(type) || (dialect !== "bigquery" && dialect !== "trino");
}

const comparesOnlyWithItself = (type: SqlValueType) =>
  type === "boolean" || type === "array" || type === "json";

function functionArgumentBounds(
  name: string,
  dialect: string | undefined,
): [min: number, max: number] {
  switch (name) {
    case "COUNT":
      if (dialect === "duckdb") return [0, 1];
      return [1, dialect === "snowflake" || dialect === "databricks" ? Infinity : 1];
    case "MIN":
    case "MAX":
      return [1, dialect === "duckdb" || dialect === "trino" ? 2 : 1];
    case "SUM":
    case "AVG":
      return [1, 1];
    case "COALESCE":
      return [1, Infinity];
    case "NULLIF":
      return [2, 2];
    default:
      return [0, Infinity];
  }
}
