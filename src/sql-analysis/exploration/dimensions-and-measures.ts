/** Sorts the columns of a saved query into dimensions and measures. */
import type { ExplorationValueType } from "../../agent-rpc/records/exploration-model.ts";
import type { DatasetMeasure } from "../../sql/dataset-catalog.ts";
import { isDistinctCall } from "../calls.ts";
import { onlyOne } from "../only-one.ts";
import { withoutTablePlaceholders } from "../sql-text.ts";
import {
  allNodesOf,
  child,
  isStringLiteral,
  type MaybeNode,
  sameName,
  type SqlAstNode,
  textOf,
} from "../syntax-tree.ts";
import {
  type LineageTable,
  plainColumnOf,
  resolveColumnDimension,
  type ResolvedDimension,
} from "./lineage-tables.ts";
import { allOrNone, hasOtherArguments, type Projection, TRANSPARENT_CLASS } from "./projections.ts";

export const TIME_GRAINS = ["Day", "Week", "Month", "Quarter", "Year"] as const;
export type TimeGrain = (typeof TIME_GRAINS)[number];

export interface ExplorationResultField {
  readonly name: string;
  readonly valueType: ExplorationValueType;
}

export interface Selection {
  readonly dimensions: readonly SelectedDimension[];
  readonly measures: readonly SelectedMeasure[];
}

interface Selected {
  readonly field: ExplorationResultField;
  readonly semanticName: string;
}

export interface SelectedDimension extends Selected {
  readonly role: "Dimension";
  readonly resolved?: ResolvedDimension | undefined;
  readonly timeGrain?: TimeGrain | undefined;
}

export interface SelectedMeasure extends Selected {
  readonly role: "Measure";
  /** Whether the value for a whole is the sum of its parts, as it is for COUNT but not for AVG. */
  readonly isAdditive: boolean;
  /** A documented measure of the first table, if it computes the same value. */
  readonly measure?: DatasetMeasure | undefined;
}

/** Undefined unless every column is a dimension or a measure, and there is at least one of each. */
export function classifyProjections(
  projections: readonly Projection[],
  tables: readonly LineageTable[],
  query: { readonly resultFields: readonly ExplorationResultField[]; readonly dialect: string },
): Selection | undefined {
  const fields = new Map(query.resultFields.map((field) => [field.name.toLowerCase(), field]));
  if (fields.size < query.resultFields.length) return undefined;
  const selected = allOrNone(projections, ({ outputName, semanticName, value }) => {
    const field = fields.get(outputName.toLowerCase());
    const classified =
      documentedDimensionOf(value, tables, query.dialect) ??
      classifyAggregate(value, tables) ??
      derivedDimensionOf(value);
    return field && classified && { ...classified, field, semanticName };
  });
  const dimensions = selected?.filter((one) => one.role === "Dimension") ?? [];
  const measures = selected?.filter((one) => one.role === "Measure") ?? [];
  return dimensions.length > 0 && measures.length > 0 ? { dimensions, measures } : undefined;
}

export function explorationValueType(declared: string): ExplorationValueType {
  if (/^time$|timestamp|datetime/i.test(declared)) return "Timestamp";
  if (/^date$/i.test(declared)) return "Date";
  if (/bool/i.test(declared)) return "Boolean";
  if (/int|decimal|numeric|number|float|double|real/i.test(declared)) return "Number";
  return /json|struct/i.test(declared) ? "Json" : "String";
}

export const hasTimeGrains = ({ dimension }: ResolvedDimension) =>
  ["Date", "Timestamp"].includes(explorationValueType(dimension.type));

/** The type of a measure in lower case. "average" becomes "avg". */
export const measureTypeOf = ({ type }: DatasetMeasure) =>
  type.toLowerCase().replace(/^average$/, "avg");

export const normalizedSqlOf = ({ sql }: DatasetMeasure) =>
  withoutTablePlaceholders(sql.toLowerCase().replace(/[\s`"[\]]/g, ""));

type Classified<Item> = Omit<Item, keyof Selected> | undefined;

function documentedDimensionOf(
  value: SqlAstNode,
  tables: readonly LineageTable[],
  dialect: string,
): Classified<SelectedDimension> {
  const plain = resolveColumnDimension(value, tables);
  if (plain) return { role: "Dimension", resolved: plain };
  const timeGrain = dialect === "bigquery" && isUtcDate(value) ? "Day" : truncationGrainOf(value);
  const resolved = resolveColumnDimension(child(value), tables);
  return timeGrain && resolved && hasTimeGrains(resolved)
    ? { role: "Dimension", resolved, timeGrain }
    : undefined;
}

function isUtcDate(value: SqlAstNode): boolean {
  const zone = child(value, "zone");
  const isUtc = zone === undefined || (isStringLiteral(zone) && textOf(zone) === "UTC");
  return value.class === "Date" && isUtc && !hasOtherArguments(value, "this", "zone");
}

const isTruncation = (node: MaybeNode) =>
  node?.class === "DateTrunc" || node?.class === "TimestampTrunc";

function truncationGrainOf(node: MaybeNode): TimeGrain | undefined {
  const unit = isTruncation(node) ? child(node, "unit") : undefined;
  if (unit?.class === "WeekStart") return "Week";
  const name = unit?.class === "Literal" || unit?.class === "Var" ? textOf(unit) : undefined;
  return TIME_GRAINS.find((grain) => sameName(grain, name));
}

function classifyAggregate(
  value: SqlAstNode,
  tables: readonly LineageTable[],
): Classified<SelectedMeasure> {
  if (!/^(Sum|Count|Avg|Average|Min|Max)$/.test(value.class)) return undefined;
  if (isDistinctCall(value)) return { role: "Measure", isAdditive: false };
  const word = value.class.toLowerCase().replace("average", "avg");
  const resolved = resolveColumnDimension(child(value), tables);
  const countsRows = word === "count" && child(value)?.class === "Star";
  if (!resolved && !countsRows) return undefined;

  const column = resolved ? plainColumnOf(resolved.dimension)?.toLowerCase() : "*";
  const [first] = tables;
  const documented = !resolved || resolved.table === first ? first?.snapshot.dataset.measures : {};
  const measure = onlyOne(
    Object.values(documented ?? {}).filter(
      (one) => measureTypeOf(one) === word && normalizedSqlOf(one) === `${word}(${column})`,
    ),
  );
  return { role: "Measure", isAdditive: word === "sum" || word === "count", measure };
}

/** A dimension that shows one column in another form, such as a cast. It need not be documented. */
function derivedDimensionOf(value: SqlAstNode): Classified<SelectedDimension> {
  const nodes = allNodesOf(value);
  const onlyShows = (node: SqlAstNode) =>
    TRANSPARENT_CLASS.test(node.class) ||
    isTruncation(node) ||
    /^(Paren|TsOrDsToTimestamp|WeekStart)$/.test(node.class);
  if (!nodes.every(onlyShows) || !onlyOne(nodes.filter((node) => node.class === "Column")))
    return undefined;
  return { role: "Dimension", timeGrain: truncationGrainOf(onlyOne(nodes.filter(isTruncation))) };
}
