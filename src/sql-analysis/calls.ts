/** Function calls in a syntax tree: their names and arguments, and which of them aggregate. */
import { furtherAggregateName, isAggregateName } from "../sql/catalogs/dialect-words.ts";
import {
  child,
  children,
  columnLabel,
  columnReferenceOf,
  identifierName,
  type MaybeNode,
  type SqlAstNode,
  textOf,
} from "./syntax-tree.ts";
import { ownPosition } from "./text-ranges.ts";

export interface FunctionView {
  readonly name: string;
  readonly args: readonly SqlAstNode[];
}

/** Recognises only the functions that its callers need: see `functionNodeClassNames`. */
export function functionCallView(node: MaybeNode): FunctionView | undefined {
  if (node === undefined) return undefined;
  const name =
    node.class === "Function" ? functionNameOf(node) : functionNodeClassNames.get(node.class);
  return name === undefined ? undefined : { name, args: argumentsOf(node) };
}

/** Recognises any call. Its name is the one written in the SQL, but in upper case. */
export function writtenCallView(node: SqlAstNode, sql: string): FunctionView | undefined {
  const { start, end } = ownPosition(node) ?? {};
  const written = start === undefined || end === undefined ? undefined : sql.slice(start, end);
  const name = isNamedCall(node) ? functionNameOf(node) : written;
  return name === undefined ? undefined : { name: name.toUpperCase(), args: argumentsOf(node) };
}

/** Whether the node is a call to a function for which the parser has no class of its own. */
export const isNamedCall = (node: MaybeNode) =>
  node?.class === "Function" || node?.class === "Anonymous";

export const functionNameOf = (node: SqlAstNode) => textOf(child(node)) ?? textOf(node);

/** The function's name as written in the SQL, if the service has sent it. */
export function metaNameOf(node: SqlAstNode): string | undefined {
  const name = ownPosition(node)?.name;
  return typeof name === "string" && name !== "" ? name : undefined;
}

/** The call `upper()` in `name.upper()`. */
export function methodCallOf(node: SqlAstNode): MaybeNode {
  const call = node.class === "Dot" ? child(node, "expression") : undefined;
  return isNamedCall(call) ? call : undefined;
}

/** The name of a function such as `HLL_COUNT.MERGE`, whose calls are parsed like method calls. */
function dottedCallName(node: SqlAstNode): string | undefined {
  const call = methodCallOf(node);
  const owner = call && identifierName(child(node));
  return owner && `${owner}.${functionNameOf(call)}`;
}

export const isDistinctCall = (call: MaybeNode) =>
  call?.args.distinct === true || child(call)?.class === "Distinct";

export function aggregateCallName(
  node: MaybeNode,
  dialectAggregateNames: ReadonlySet<string>,
): string | undefined {
  if (node === undefined) return undefined;
  if (node.class === "WithinGroup") return aggregateCallName(child(node), dialectAggregateNames);
  const ofClass = aggregateClassNames.get(node.class);
  if (ofClass !== undefined) return metaNameOf(node)?.toUpperCase() ?? ofClass;
  const name = (isNamedCall(node) ? functionNameOf(node) : dottedCallName(node))?.toUpperCase();
  return name !== undefined && mayAggregate(name, dialectAggregateNames) ? name : undefined;
}

/** `name` must be in upper case. */
export const mayAggregate = (name: string, dialectAggregateNames: ReadonlySet<string>) =>
  isAggregateName(name, dialectAggregateNames) || furtherAggregateName.test(name);

/** The probable name of the function that a node calls: ROW_NUMBER for the class `RowNumber`. */
export function likelyCallName(node: SqlAstNode): string {
  const name = isNamedCall(node) ? functionNameOf(node) : aggregateClassNames.get(node.class);
  return (name ?? node.class.replace(/(?<=[a-z])(?=[A-Z])/g, "_")).toUpperCase();
}

/** A short text that names the expression in a message. */
export function expressionLabel(node: MaybeNode): string | undefined {
  const column = columnReferenceOf(node);
  if (column) return columnLabel(column);
  return node?.class === "Literal" ? String(node.args.this) : functionCallView(node)?.name;
}

function argumentsOf(call: SqlAstNode): SqlAstNode[] {
  if (isNamedCall(call)) return children(call);
  return ["this", "expression", "expressions"].flatMap((key) => children(call, key));
}

const namesByClass = (table: Record<string, string>) => new Map(Object.entries(table));

const functionNodeClassNames = namesByClass({
  CurrentDate: "CURRENT_DATE",
  CurrentTimestamp: "CURRENT_TIMESTAMP",
  CurrentDatetime: "CURRENT_DATETIME",
  DateAdd: "DATE_ADD",
  DateSub: "DATE_SUB",
  DateTrunc: "DATE_TRUNC",
  DateDiff: "DATE_DIFF",
  TimestampAdd: "TIMESTAMP_ADD",
  TimestampSub: "TIMESTAMP_SUB",
  TimestampTrunc: "TIMESTAMP_TRUNC",
  TimestampDiff: "TIMESTAMP_DIFF",
  DatetimeAdd: "DATETIME_ADD",
  DatetimeSub: "DATETIME_SUB",
  DatetimeTrunc: "DATETIME_TRUNC",
  DatetimeDiff: "DATETIME_DIFF",
  Extract: "EXTRACT",
  Min: "MIN",
  Max: "MAX",
  Sum: "SUM",
  Avg: "AVG",
  Count: "COUNT",
  Nullif: "NULLIF",
  Coalesce: "COALESCE",
});

const aggregateClassNames = namesByClass({
  AnyValue: "ANY_VALUE",
  ApproxDistinct: "APPROX_COUNT_DISTINCT",
  ApproxQuantile: "APPROX_QUANTILE",
  ApproxQuantiles: "APPROX_QUANTILES",
  ApproxTopK: "APPROX_TOP_K",
  ApproxTopSum: "APPROX_TOP_SUM",
  ArgMax: "MAX_BY",
  ArgMin: "MIN_BY",
  ArrayAgg: "ARRAY_AGG",
  ArrayConcatAgg: "ARRAY_CONCAT_AGG",
  ArrayUnionAgg: "ARRAY_UNION_AGG",
  ArrayUniqueAgg: "ARRAY_UNIQUE_AGG",
  Avg: "AVG",
  BitwiseAndAgg: "BIT_AND",
  BitwiseOrAgg: "BIT_OR",
  BitwiseXorAgg: "BIT_XOR",
  BoolxorAgg: "BOOLXOR_AGG",
  Corr: "CORR",
  Count: "COUNT",
  CountIf: "COUNTIF",
  CovarPop: "COVAR_POP",
  CovarSamp: "COVAR_SAMP",
  GroupConcat: "STRING_AGG",
  HashAgg: "HASH_AGG",
  JSONArrayAgg: "JSON_AGG",
  JSONBObjectAgg: "JSONB_OBJECT_AGG",
  JSONObjectAgg: "JSON_OBJECT_AGG",
  Kurtosis: "KURTOSIS",
  LogicalAnd: "LOGICAL_AND",
  LogicalOr: "LOGICAL_OR",
  Max: "MAX",
  Median: "MEDIAN",
  Min: "MIN",
  Mode: "MODE",
  ObjectAgg: "OBJECT_AGG",
  PercentileCont: "PERCENTILE_CONT",
  PercentileDisc: "PERCENTILE_DISC",
  Quantile: "QUANTILE",
  Skewness: "SKEWNESS",
  Stddev: "STDDEV",
  StddevPop: "STDDEV_POP",
  StddevSamp: "STDDEV_SAMP",
  Sum: "SUM",
  Variance: "VARIANCE",
  VariancePop: "VAR_POP",
  VarianceSamp: "VAR_SAMP",
});
