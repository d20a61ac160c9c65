/** Finds SQL that can be parsed, but that BigQuery refuses. */
import { expressionLabel, functionCallView, writtenCallView } from "../calls.ts";
import { Severity } from "../diagnostics.ts";
import { inferExpressionType } from "../scopes/column-types.ts";
import { child, type SqlAstNode, textOf } from "../syntax-tree.ts";
import { nodePosition, offsetRange, ownPosition } from "../text-ranges.ts";
import { keywordRange, nodesOfClass, rangeOf, type RuleContext } from "./context.ts";

const JSON_FUNCTION = /^JSON_(EXTRACT(_SCALAR|_ARRAY|_STRING_ARRAY)?|(VALUE|QUERY)(_ARRAY)?)$/;

export function checkExtractInterval(context: RuleContext): void {
  for (const { node, scope } of context.nodes) {
    const call = functionCallView(node);
    if (call?.name.toUpperCase() !== "EXTRACT") continue;
    if (call.args.some((one) => inferExpressionType(one, scope, context.dialect) === "interval")) {
      const message = "EXTRACT does not support arguments of type interval";
      const range = ownPosition(node)
        ? rangeOf(context, node, "EXTRACT")
        : keywordRange(context, node, "EXTRACT");
      context.report(Severity.Error, range, message);
    }
  }
}

export function checkArrayCastToString(context: RuleContext): void {
  for (const { node, scope } of nodesOfClass(context, "Cast")) {
    const target = textOf(child(node, "to")) ?? "";
    if (/array/i.test(target) || !/string|char|text/i.test(target)) continue;
    const operand = child(node);
    if (inferExpressionType(operand, scope, context.dialect) !== "array") continue;
    const label = expressionLabel(operand) ?? "array_expression";
    context.report(
      Severity.Error,
      nodePosition(operand)
        ? rangeOf(context, operand, label)
        : keywordRange(context, node, "CAST"),
      `BigQuery does not allow casting ARRAY values directly to STRING. Use ARRAY_TO_STRING(${label}, ',') instead.`,
    );
  }
}

export function checkBigQueryJsonPath(context: RuleContext): void {
  for (const { node } of context.nodes) {
    const name = writtenCallView(node, context.sql)?.name ?? "";
    const written = JSON_FUNCTION.test(name) ? writtenPathOf(context, node) : undefined;
    if (written === undefined) continue;
    const { path, range } = written;
    // The older JSON_EXTRACT functions expect special keys in brackets: `$['a b']`.
    const corrected = quoteJsonPathKeys(path, name.startsWith("JSON_EXTRACT"));
    if (corrected === path) continue;
    context.report(
      Severity.Error,
      range,
      `${name} has an invalid BigQuery JSONPath ('${path}'). Keys with special characters like $ must be double-quoted in JSONPath. Use '${corrected}' instead.`,
    );
  }
}

/** Reads the JSON path from the SQL text: the syntax tree does not show how its keys are quoted. */
function writtenPathOf({ sql, maskedSql }: RuleContext, call: SqlAstNode) {
  const masked = maskedSql();
  const opening = masked.indexOf("(", ownPosition(call)?.start ?? masked.length);
  const separators: number[] = [];
  for (let at = opening + 1, depth = 1; opening >= 0 && depth > 0 && at < masked.length; at++) {
    const character = masked.charAt(at);
    if ("([".includes(character)) depth += 1;
    else if (")]".includes(character)) depth -= 1;
    if (depth === 0 || (depth === 1 && character === ",")) separators.push(at);
  }
  const [before, behind] = separators;
  if (before === undefined || behind === undefined) return undefined;
  const argument = sql.slice(before + 1, behind);
  const [literal, quote = "", text] = /^(['"])(.*)\1$/s.exec(argument.trim()) ?? [];
  // The mask blanks out one literal completely. If anything is left, the argument is an expression.
  if (literal === undefined || masked.slice(before + 1, behind).trim() !== "") return undefined;
  const start = before + 1 + argument.indexOf(quote);
  return {
    path: text!.replaceAll(quote + quote, quote).replace(/\\(['"])/g, "$1"),
    range: offsetRange(sql, start, start + literal.length),
  };
}

function quoteJsonPathKeys(path: string, keepsBrackets: boolean): string {
  return path.replace(
    /\[(['"])(.*?)\1\]|\.`([^`]*)`|\.(\$\w+)|"[^"]*"/g,
    (step, _quote, inBrackets?: string, inBackquotes?: string, withDollar?: string) => {
      const key = (keepsBrackets ? undefined : inBrackets) ?? inBackquotes ?? withDollar;
      return key === undefined ? step : `."${key}"`;
    },
  );
}
