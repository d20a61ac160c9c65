/**
 * Fills the `{{name}}` placeholders of a node's SQL with parameter values. The result is hashed
 * into the identity of the node's result, so every character matters. It must not be executed,
 * because warehouses escape string literals in different ways.
 */
import { Schema } from "effect";
import { stableJsonStringify } from "../../base/hashing.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { isCanonicalDate } from "../metrics/metric-values.ts";
import { IDENTIFIER_PLACEHOLDER, placeholderPattern } from "./placeholders.ts";

export type ParameterValues = Readonly<Record<string, unknown>>;

export class SqlParameterSubstitutionError extends Schema.TaggedError<SqlParameterSubstitutionError>()(
  "SqlParameterSubstitutionError",
  { message: Schema.String },
) {}

export class MetricReportingWindowRequired extends Schema.TaggedError<MetricReportingWindowRequired>()(
  "MetricReportingWindowRequired",
  { message: Schema.String },
) {}

const MAX_PARAMETERS = 100;
const MAX_TEXT_LENGTH = 10_000;
const MAX_RECORD_LENGTH = 1000;
const REPORTING_WINDOW_MARKER = "/* halvex:metric-reporting-window:utc-inclusive-dates */";

/**
 * Returns the SQL with each value written as a literal. Placeholders are searched only in the
 * original SQL, so that an inserted value is never taken for a placeholder or for SQL.
 */
export function substituteSqlParameters(
  sql: string,
  values: ParameterValues | null | undefined,
): string {
  assertMetricReportingWindow(sql, values);
  if (!isPlainRecord(values)) {
    return sql;
  }
  const entries = Object.entries(values);
  if (entries.length > MAX_PARAMETERS) {
    throw new SqlParameterSubstitutionError({
      message: `Too many parameters (${entries.length}, max ${MAX_PARAMETERS})`,
    });
  }
  const placeholders = placeholdersIn(sql, Object.keys(values));
  let removals: Edit[] = [];
  const fillings: Edit[] = [];
  for (const [name, value] of entries) {
    const used = outside(placeholders.get(groupOf(name)) ?? [], removals);
    const conditions = conditionsOfEmptyList(sql, used, name, value);
    if (conditions !== null) {
      removals = inTextOrder([...removals, ...conditions]);
      continue;
    }
    try {
      placeholders.set(groupOf(name), fillParameter(sql, used, name, value, fillings));
    } catch (error) {
      const reason = error instanceof Error ? error.message : "Unknown error";
      throw new SqlParameterSubstitutionError({
        message: `Invalid parameter value for '${name}': ${reason}`,
      });
    }
  }
  return applyEdits(sql, [...removals, ...fillings]);
}

/** Throws if metric SQL with a reporting window gets no valid report dates. */
export function assertMetricReportingWindow(
  sql: string,
  values: ParameterValues | null | undefined,
): void {
  if (!sql.includes(REPORTING_WINDOW_MARKER)) {
    return;
  }
  const start = values?.["report_start_date"];
  const end = values?.["report_end_date"];
  const areDates = [start, end].every((date) => typeof date === "string" && isCanonicalDate(date));
  if (!areDates || (start as string) > (end as string)) {
    throw new MetricReportingWindowRequired({
      message:
        "This metric requires explicit valid UTC report_start_date and report_end_date (inclusive, start <= end); cached results from another window cannot be used.",
    });
  }
}

/** Returns a value as an SQL literal. The elements of a list are joined by commas. */
export function renderSqlParameterValue(value: unknown): string {
  if (value === null || value === undefined) {
    return "NULL";
  }
  if (Array.isArray(value)) {
    if (value.length === 0) {
      throw new SqlParameterSubstitutionError({
        message:
          "Cannot render empty array parameter into SQL: an empty IN(...) clause is invalid. Filter out the parameter upstream or supply at least one value.",
      });
    }
    return value.map((element) => renderSqlParameterValue(element)).join(",");
  }
  switch (typeof value) {
    case "string":
      return renderText(value);
    case "boolean":
      return value ? "TRUE" : "FALSE";
    case "number":
      if (!Number.isFinite(value)) {
        throw new SqlParameterSubstitutionError({ message: `Invalid number parameter: ${value}` });
      }
      return String(value);
    default:
      return renderRecord(value);
  }
}

export function isSqlIdentifierName(name: string): boolean {
  return /^[A-Za-z_]\w*$/.test(name);
}

function renderText(text: string): string {
  if (text.length > MAX_TEXT_LENGTH) {
    throw new SqlParameterSubstitutionError({
      message: `Parameter value too long (${text.length} chars, max ${MAX_TEXT_LENGTH})`,
    });
  }
  const escaped = text.replaceAll("\\", "\\\\").replaceAll("'", "''").replaceAll("\0", "\\0");
  return `'${escaped}'`;
}

function renderRecord(record: unknown): string {
  const text = stableJsonStringify(record) ?? "";
  if (text.length > MAX_RECORD_LENGTH) {
    throw new SqlParameterSubstitutionError({
      message: "Parameter value too long after string conversion",
    });
  }
  return `'${text.replaceAll("'", "''")}'`;
}

/** A range of characters in the original SQL. */
interface Span {
  readonly start: number;
  readonly end: number;
}
interface Placeholder extends Span {
  readonly name: string;
}
interface Edit extends Span {
  readonly text: string;
}

/**
 * Finds all placeholders. Those of one parameter form a group, in the order of the text. They are
 * written `{{NAME}}`, or `{{{outputTableName:NAME}}}` if the name is no identifier, such as a
 * node's id.
 */
function placeholdersIn(sql: string, names: readonly string[]): Map<string, Placeholder[]> {
  const tables = names.filter((name) => !isSqlIdentifierName(name));
  const found = [
    ...Array.from(sql.matchAll(IDENTIFIER_PLACEHOLDER), (match) => placeholderAt(match[1]!, match)),
    ...tables.flatMap((name) => {
      const pattern = placeholderPattern(String.raw`\{outputTableName:${RegExp.escape(name)}\}`);
      return Array.from(sql.matchAll(new RegExp(pattern, "g")), (match) =>
        placeholderAt(name, match),
      );
    }),
  ];
  return Map.groupBy(found, ({ name }) => groupOf(name));
}

function placeholderAt(name: string, match: RegExpExecArray): Placeholder {
  return { name, start: match.index, end: match.index + match[0].length };
}

/**
 * Puts `{{p}}` and `{{P}}` into the same group, because a list named `p` fills both inside UPPER
 * and LOWER. An empty list also removes the IN conditions of both.
 */
function groupOf(name: string): string {
  return isSqlIdentifierName(name) ? name.toLowerCase() : name;
}

/**
 * Replaces every IN condition on an empty list by TRUE, because an empty selection filters nothing.
 * Returns null if the caller must render the value instead: if it is no empty list, if the
 * parameter's name is no identifier, or if the SQL also uses the list outside IN. Rendering an
 * empty list fails with a message that says why.
 */
function conditionsOfEmptyList(
  sql: string,
  used: readonly Placeholder[],
  name: string,
  value: unknown,
): Edit[] | null {
  if (!Array.isArray(value) || value.length > 0 || !isSqlIdentifierName(name)) {
    return null;
  }
  const conditions = used.flatMap((each) => {
    const condition = inConditionAround(sql, each);
    return condition ? [{ ...condition, text: "TRUE" }] : [];
  });
  return outside(used, conditions).some((each) => each.name === name) ? null : conditions;
}

/** Adds an edit for each placeholder that the parameter fills. Returns the other placeholders. */
function fillParameter(
  sql: string,
  used: readonly Placeholder[],
  name: string,
  value: unknown,
  edits: Edit[],
): Placeholder[] {
  const isIdentifier = isSqlIdentifierName(name);
  // A parameter whose name is an identifier is rendered even if the SQL does not use it, so that an
  // invalid value always fails.
  const literal = isIdentifier || used.length > 0 ? renderSqlParameterValue(value) : "";
  const elements: unknown[] | null = isIdentifier && Array.isArray(value) ? value : null;
  return used.filter((each) => {
    const call = elements && caseCallAround(sql, each);
    if (call) {
      const calls = elements.map((element) => `${call.name}(${renderSqlParameterValue(element)})`);
      edits.push({ start: call.start, end: call.end, text: calls.join(",") });
      return false;
    }
    if (each.name === name) {
      edits.push({ start: each.start, end: each.end, text: literal });
      return false;
    }
    return true;
  });
}

// The text before a placeholder is matched with lookbehinds, which run from right to left. So a
// long word or a long run of spaces is read only once, and not again from each of its characters.
const CASE_CALL_BEFORE = /(?<=((UPPER|LOWER)\s*\(\s*))/iy;
const CLOSING_AFTER = /\s*\)/y;

/** Returns the call of UPPER or LOWER whose only argument is the placeholder. */
function caseCallAround(sql: string, { start, end }: Span): (Span & { name: string }) | null {
  const before = matchAt(CASE_CALL_BEFORE, sql, start);
  const after = matchAt(CLOSING_AFTER, sql, end);
  return before && after
    ? {
        start: start - before[1]!.length,
        end: end + after[0].length,
        name: before[2]!.toUpperCase(),
      }
    : null;
}

/**
 * Matches the start of an IN condition: the operand, IN or NOT IN, and the opening parenthesis. The
 * operand is either a sequence of names, quotes and placeholders, or a function call, whose
 * arguments may contain one more level of parentheses.
 */
const IN_BEFORE = new RegExp(
  String.raw`(?<=((?:${[
    String.raw`[A-Za-z_][\w$]*\s*\([^()]*(?:\([^()]*\)[^()]*)*\)`,
    String.raw`(?:[\w.'"\x60]+|\{\{(?:[^{}]*|\s*\{[^{}]*\}\s*)\}\})+`,
  ].join("|")})\s+(?:NOT\s+)?IN\s*\(\s*))`,
  "iy",
);

/** Returns the range of the whole condition `operand IN (placeholder)`. */
function inConditionAround(sql: string, placeholder: Span): Span | null {
  const { start, end } = caseCallAround(sql, placeholder) ?? placeholder;
  const before = matchAt(IN_BEFORE, sql, start);
  const after = matchAt(CLOSING_AFTER, sql, end);
  return before && after ? { start: start - before[1]!.length, end: end + after[0].length } : null;
}

function matchAt(stickyPattern: RegExp, text: string, index: number): RegExpExecArray | null {
  stickyPattern.lastIndex = index;
  return stickyPattern.exec(text);
}

/** Returns the placeholders that overlap no span. Both lists must be in the order of the text. */
function outside(placeholders: readonly Placeholder[], spans: readonly Span[]): Placeholder[] {
  let next = 0;
  return placeholders.filter(({ start, end }) => {
    while (next < spans.length && spans[next]!.end <= start) {
      next += 1;
    }
    return next === spans.length || end <= spans[next]!.start;
  });
}

/**
 * A removed condition may contain placeholders that were filled before. Only the outer edit is
 * applied then.
 */
function applyEdits(sql: string, edits: readonly Edit[]): string {
  const parts: string[] = [];
  let at = 0;
  for (const { start, end, text } of inTextOrder(edits)) {
    if (start >= at) {
      parts.push(sql.slice(at, start), text);
    }
    at = Math.max(at, end);
  }
  parts.push(sql.slice(at));
  return parts.join("");
}

function inTextOrder(edits: readonly Edit[]): Edit[] {
  return edits.toSorted((a, b) => a.start - b.start || b.end - a.end);
}
