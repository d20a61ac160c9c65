/** Writes the messages on what a column's profile shows, and what that means for a condition. */
import {
  child,
  children,
  columnLabel,
  hasAny,
  isStringLiteral,
  type MaybeNode,
  type SqlAstNode,
} from "../../syntax-tree.ts";
import { type ColumnProfile, plainReferenceOf } from "./column-profile.ts";
import type { AggregateSite, FilterSite } from "./condition-sites.ts";

/**
 * The checks in this folder hand over a profile, a condition site and the outcome they have worked
 * out, and get back half a sentence. One half, from describeColumnProfile or
 * describeProfiledValues, tells what the data holds; the other, from filterFinding or
 * aggregateFinding, tells what follows for the condition. The caller puts a semicolon between
 * them. renderCondition supplies the SQL text quoted in the second half. When it meets a part it
 * cannot write, undefined passes up through joined, so the caller gets no half-written condition
 * and can show the column label instead.
 */
const MAX_SHOWN_VALUES = 12;
const MAX_SHOWN_LIST_ITEMS = 6;

export type Outcome = "never" | "always";

/** Describes a column that holds only one value, or only NULL. */
export function describeColumnProfile(profile: ColumnProfile): string {
  const { nulls, nullPercentage, profiledOn, values } = profile;
  // `values` can be empty. The fallback keeps `value` a string, and the "all" message does not
  // print it.
  const [column, value, profiled] = [
    columnText(profile),
    code(values[0] ?? ""),
    `profiled ${profiledOn}`,
  ];
  switch (nulls) {
    case "all":
      return `${column} is NULL in every row (${profiled})`;
    case "none":
      return `${column} is ${value} in every row (${profiled})`;
    case "some":
      return `${column} is ${value} or NULL in every row (${nullPercentage}% NULL, ${profiled})`;
    case "unknown":
      return `${column} is ${value} in every non-NULL row (${profiled})`;
  }
}

export function describeProfiledValues(profile: ColumnProfile): string {
  const { values, profiledOn } = profile;
  // With 15 values, the first 12 are listed, followed by ", and 3 more". The sentence itself still
  // gives the full count of 15.
  const shown = values.slice(0, MAX_SHOWN_VALUES).map(code).join(", ");
  const more =
    values.length > MAX_SHOWN_VALUES ? `, and ${values.length - MAX_SHOWN_VALUES} more` : "";
  return `${columnText(profile)} has exactly ${values.length} profiled values: ${shown}${more} (profiled ${profiledOn})`;
}

/**
 * The result continues a sentence, so it starts in lower case or with code. JOIN ON is handled
 * apart because the clause name cannot simply be put before the condition, as in `WHERE state =
 * 'open'`.
 */
export function filterFinding({ clause }: FilterSite, condition: string, outcome: Outcome): string {
  if (clause === "JOIN ON") {
    return outcome === "never"
      ? `the join condition ${code(condition)} is never true, so the join matches no rows.`
      : `the join condition ${code(condition)} is true for every row and has no effect.`;
  }
  const never = `matches no ${clause === "HAVING" ? "groups" : "rows"}`;
  return `${code(`${clause} ${condition}`)} ${outcome === "never" ? never : "filters nothing"}.`;
}

/** `isWhole` is false for a condition that is joined to others by AND. */
export function aggregateFinding(
  site: AggregateSite,
  condition: string,
  outcome: Outcome,
  isWhole: boolean,
): string {
  // The aggregate is written out only if the condition is all of it. Otherwise `COUNT(...)` is
  // shown, since the text would leave out the other conditions.
  const aggregate = code(
    isWhole ? describeAggregateSite(site, condition) : `${site.aggregateName}(...)`,
  );
  if (outcome === "always") {
    return site.via === "countif" && isWhole
      ? `${aggregate} counts every row, the same as ${code("COUNT(*)")}.`
      : `${code(condition)} is true for every row, so it has no effect in ${aggregate}.`;
  }
  if (site.via === "filter") {
    return `${code(`FILTER (WHERE ${condition})`)} excludes every row, so ${aggregate} aggregates no rows.`;
  }
  const because = `${code(condition)} is never true, so `;
  // A whole aggregate already shows the condition in its own text, so the reason is added only for
  // a partial one.
  if (site.countsMatchesOnly) return `${isWhole ? "" : because}${aggregate} is always 0.`;
  return `${because}${aggregate} never takes its ${code(site.via === "case" ? "THEN" : "true")} branch.`;
}

/** Writes a simple condition as short SQL. Undefined if any part of it is not simple. */
export function renderCondition(node: MaybeNode): string | undefined {
  const operand = () => renderCondition(child(node));
  const infix = (word: string) =>
    joined([operand(), word, renderCondition(child(node, "expression"))], " ");
  switch (node?.class) {
    case "Column": {
      const reference = plainReferenceOf(node);
      return reference && columnLabel(reference);
    }
    case "Paren":
      return joined(["(", operand(), ")"]);
    case "Boolean":
      return node.args.this ? "TRUE" : "FALSE";
    case "Null":
      return "NULL";
    case "Literal": {
      const text = String(node.args.this);
      // Quotes inside the text are doubled, so it's is written as 'it''s'.
      return isStringLiteral(node) ? `'${text.replaceAll("'", "''")}'` : text;
    }
    case "Neg":
      return joined(["-", operand()]);
    case "Not": {
      const inner = child(node);
      if (inner?.class !== "Is" && inner?.class !== "In") return joined(["NOT ", operand()]);
      // NOT is moved into IS and IN, so that `NOT state IS NULL` reads `state IS NOT NULL`, and a
      // second negation cancels the first. The flag is flipped on a copy because the tree belongs
      // to the caller.
      return renderCondition({ ...inner, args: { ...inner.args, negate: !inner.args.negate } });
    }
    case "Is":
      return infix(hasAny(node, "negate") ? "IS NOT" : "IS");
    case "EQ":
      return infix("=");
    case "NEQ":
      return infix("!=");
    case "In":
      return joined([
        operand(),
        hasAny(node, "negate") ? " NOT IN (" : " IN (",
        renderList(node),
        ")",
      ]);
    default:
      return undefined;
  }
}

export const code = (text: string) => `\`${text}\``;

function describeAggregateSite(site: AggregateSite, condition: string): string {
  const { via, aggregateName: name, direct } = site;
  const distinct = site.distinct ? "DISTINCT " : "";
  if (via === "countif") return `${name}(${condition})`;
  if (via === "filter") return `${name}(${distinct}...) FILTER (WHERE ${condition})`;
  const inner = via === "if" ? `IF(${condition}, ...)` : `CASE WHEN ${condition} THEN ... END`;
  return `${name}(${distinct}${direct ? inner : `...${inner}...`})`;
}

function renderList(node: SqlAstNode): string | undefined {
  const items = children(node);
  // Only the shown items are rendered. A seventh item that is not simple therefore becomes part of
  // the "..." and does not make the list undefined.
  const shown = items.slice(0, MAX_SHOWN_LIST_ITEMS).map(renderCondition);
  return joined(items.length > shown.length ? [...shown, "..."] : shown, ", ");
}

function joined(parts: readonly (string | undefined)[], separator = ""): string | undefined {
  // Array.join writes undefined as nothing, which would turn a comparison with an unknown left
  // side into " = 'a'".
  return parts.includes(undefined) ? undefined : parts.join(separator);
}

function columnText({ label, source }: ColumnProfile): string {
  return source === undefined ? code(label) : `${code(label)} (from ${code(source)})`;
}
