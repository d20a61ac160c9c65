/**
 * Finds conditions and GROUP BY keys that are pointless, because of the values that their column
 * holds according to its profile. Reports nothing if the result is uncertain for any of the values.
 */
import { Severity, type SqlDiagnostic } from "../../diagnostics.ts";
import { onlyOne } from "../../only-one.ts";
import type { QueryScope } from "../../scopes/scope.ts";
import {
  child,
  children,
  type ColumnReference,
  findOwnNodes,
  hasSubtotals,
  isQuery,
  sameName,
  splitConjuncts,
  type SqlAstNode,
  stripParens,
} from "../../syntax-tree.ts";
import { rangeOf, type RuleContext } from "../context.ts";
import { plainReferenceOf, traceColumnProfile } from "./column-profile.ts";
import { collectConditionSites, type ConditionSite } from "./condition-sites.ts";
import {
  comparedNodesOf,
  equalsLiteral,
  evaluateConditionForValue,
  type ProfiledColumn,
} from "./evaluate.ts";
import {
  aggregateFinding,
  code,
  describeColumnProfile,
  describeProfiledValues,
  filterFinding,
  renderCondition,
} from "./messages.ts";

/**
 * Each scope is first reduced to atoms: conditions that depend on exactly one column, paired with
 * the profile that this column is traced to. The number of profiled values then decides which
 * check applies. Up to one value is a matter for checkConstantCondition, two or more for
 * checkValuesOutsideProfile, so no atom is reported by both. GROUP BY keys have no condition and
 * are read straight from the scopes. An undefined result from the evaluation means undecided and
 * stops the report. The loops run one after the other, which groups the findings by check.
 */
export function analyzeColumnProfileConditions(context: RuleContext): void {
  const atoms = context.scopes.flatMap((scope) => profiledAtomsOf(context, scope));
  for (const atom of atoms) checkConstantCondition(context, atom);
  for (const scope of context.scopes) checkConstantKeys(context, scope);
  for (const atom of atoms) checkValuesOutsideProfile(context, atom);
}

/** A condition on a single column with a profile. Conditions joined by AND are separate atoms. */
interface ProfiledAtom extends ProfiledColumn {
  readonly site: ConditionSite;
  readonly atom: SqlAstNode;
}

function profiledAtomsOf({ aggregateNames, dialect }: RuleContext, scope: QueryScope) {
  const sites = scope.select ? collectConditionSites(scope.select, aggregateNames) : [];
  return sites.flatMap((site) => {
    const clause = site.kind === "filter" ? site.clause : undefined;
    const seesGroups = clause === "HAVING" || clause === "QUALIFY";
    // Subtotal rows have NULL in their keys even if the profile shows no NULL. HAVING and QUALIFY
    // see those rows, while WHERE runs before they exist.
    if (seesGroups && hasSubtotals(scope.select)) return [];
    return splitConjuncts(site.condition).flatMap((atom): ProfiledAtom[] => {
      // Subqueries are collected together with columns, so `state = (SELECT ...)` gives more than
      // one node and is dropped, as is a comparison of two columns.
      const column = onlyOne(
        findOwnNodes(atom, (node) => node.class === "Column" || isQuery(node)),
      );
      const reference = plainReferenceOf(column);
      if (!column || !reference) return [];
      if ((seesGroups || clause === "WHERE") && isHiddenByAlias(reference, scope)) return [];
      const profile = traceColumnProfile(reference, scope);
      return profile ? [{ site, atom, column, profile, dialect }] : [];
    });
  });
}

function checkConstantCondition(context: RuleContext, subject: ProfiledAtom): void {
  const { site, atom, profile } = subject;
  if (profile.values.length > 1) return;
  // NULL is left out only if the profile rules it out, so "unknown" is treated like "some".
  const possible = profile.nulls === "none" ? profile.values : [...profile.values, null];
  const truths = possible.map((value) => evaluateConditionForValue(atom, value, subject));
  // Only true counts, as a filter drops rows for which its condition is NULL. If region is 'EU' or
  // NULL, `region = 'EU'` holds for one of the two and is not reported, while `region NOT IN
  // ('EU')` holds for neither, which gives "never".
  const holdsFor = truths.filter((truth) => truth === true).length;
  if (truths.includes(undefined) || (0 < holdsFor && holdsFor < truths.length)) return;

  const outcome = holdsFor === 0 ? "never" : "always";
  const condition = renderCondition(atom) ?? profile.label;
  // The comparison is by node identity: the atom is the whole condition only if splitting at AND
  // left the same node.
  const finding =
    site.kind === "filter"
      ? filterFinding(site, condition, outcome)
      : aggregateFinding(site, condition, outcome, stripParens(site.condition) === atom);
  const severity = outcome === "never" ? Severity.Warning : Severity.Information;
  report(
    context,
    subject,
    severity,
    "constant-column",
    `${describeColumnProfile(profile)}; ${finding}`,
  );
}

function checkConstantKeys(context: RuleContext, scope: QueryScope): void {
  if (hasSubtotals(scope.select)) return;
  const keys = children(child(scope.select, "group"));
  const outcome = keys.length === 1 ? "produces a single group" : "does not split groups further";
  for (const key of keys) {
    const column = stripParens(key);
    const reference = plainReferenceOf(column);
    if (!reference || isHiddenByAlias(reference, scope)) continue;
    const profile = traceColumnProfile(reference, scope);
    if (!profile || profile.values.length > 1) continue;
    // NULLs form a group of their own, so a column with one value and some NULLs makes two groups.
    // A column that is NULL throughout makes one.
    if (profile.nulls !== "none" && profile.nulls !== "all") continue;
    const message = `${describeColumnProfile(profile)}; ${code(`GROUP BY ${profile.label}`)} ${outcome}.`;
    report(context, { column, profile }, Severity.Information, "constant-column", message);
  }
}

function checkValuesOutsideProfile(context: RuleContext, subject: ProfiledAtom): void {
  const { atom, column, profile } = subject;
  // A value that the column lacks makes `!=` true for the other values, so "never matches" would
  // be wrong.
  if (profile.values.length < 2 || atom.class === "NEQ") return;
  const compared = comparedNodesOf(atom, column);
  // One row per compared node, one column per profiled value. For the values card, cash and wire,
  // `IN ('card', 'crypto')` gives [true, false, false] and [false, false, false], so only 'crypto'
  // is missing.
  const results = compared.map((node) =>
    profile.values.map((value) => equalsLiteral(value, node, subject)),
  );
  const missing = compared.filter((_node, index) => !results[index]!.includes(true));
  // One undecided comparison is enough to drop the report, even if it concerns another literal of
  // the list.
  if (missing.length === 0 || results.flat().includes(undefined)) return;

  const condition = code(renderCondition(atom) ?? profile.label);
  const literals = missing.map((node) => renderCondition(node) ?? "?").join(", ");
  const finding =
    missing.length === compared.length
      ? `${condition} never matches`
      : `${literals} in ${condition} never ${missing.length === 1 ? "matches" : "match"}`;
  const message = `${describeProfiledValues(profile)}; ${finding}.`;
  report(context, subject, Severity.Warning, "value-outside-profile", message);
}

/** Whether the name can refer to the alias of a select item that is not this column. */
function isHiddenByAlias({ name, qualifier }: ColumnReference, scope: QueryScope): boolean {
  // A qualified name such as p.state cannot mean an alias. An alias that merely repeats the
  // column's name does no harm, but `upper(state) AS state` hides the column.
  return (
    qualifier === undefined &&
    scope.selectAliases.some(
      ({ alias, expression }) =>
        sameName(alias, name) && !sameName(plainReferenceOf(stripParens(expression))?.name, name),
    )
  );
}

function report(
  context: RuleContext,
  { column, profile }: Pick<ProfiledColumn, "column" | "profile">,
  severity: Severity,
  kind: NonNullable<SqlDiagnostic["code"]>,
  message: string,
): void {
  context.report(severity, rangeOf(context, column, profile.label), message, { code: kind });
}
