/** Reports joins without a condition, and joins that contradict those in the catalogue. */
import type { DatasetJoin } from "../../sql/dataset-catalog.ts";
import { Severity } from "../diagnostics.ts";
import type { CatalogTable, CatalogTables } from "../scopes/catalog-tables.ts";
import {
  columnUseOf,
  isInnerJoin,
  isNaturalJoin,
  joinsOf,
  qualifiedTableName,
  type QueryScope,
  type ScopeJoin,
  type ScopeTable,
} from "../scopes/scope.ts";
import { collapseWhitespace, expandTemplatePlaceholders } from "../sql-text.ts";
import {
  allNodesOf,
  child,
  hasAny,
  type MaybeNode,
  sameName,
  splitConjuncts,
  type SqlAstNode,
} from "../syntax-tree.ts";
import { type RuleContext, tableRange } from "./context.ts";
import { comparisonOperatorSymbols } from "./types.ts";

/**
 * Each join gets at most one of two checks. A join without ON is tested for a missing condition,
 * and this test ignores `skipSemanticValidation`. An ON that is one single equality is compared
 * with the documented joins. An ON such as `a.x = b.x AND a.y = b.y` has another class, so it
 * passes without a comparison.
 */
export function checkJoins(context: RuleContext): void {
  for (const scope of context.scopes) {
    for (const table of joinsOf(scope)) {
      if (!table.isNamed || table.isUnknown) continue;
      const { on } = table.join;
      if (on === undefined && needsCondition(table.join, scope)) {
        const message = `Invalid or missing join condition for '${table.name}'.`;
        context.report(Severity.Warning, tableRange(context, table), message);
      } else if (on?.class === "EQ" && !context.options.skipSemanticValidation) {
        checkDocumentedJoin(context, table, on, scope);
      }
    }
  }
}

/** Reports inner joins where the catalogue asks for a join that keeps the first table's rows. */
export function checkEnrichmentJoins(context: RuleContext): void {
  // Filled at the first inner join to a catalogue table and then shared by all scopes, so a
  // statement without such a join never builds the list.
  let enrichments: DatasetJoin[] | undefined;
  for (const scope of context.scopes) {
    for (const table of joinsOf(scope)) {
      const { dataset, join } = table;
      if (!dataset || !join.on || !isInnerJoin(join)) continue;
      enrichments ??= context.catalog.documentedJoins().filter(isEnrichment);
      // Only the joined table has to fit the documentation. The table on the other side of the
      // join is not compared.
      const documented = enrichments.filter((one) => one.foreignDatasetId === dataset.entry.id);
      if (documented.length === 0) continue;

      const compared = comparedColumnsOf(join.on, dataset, scope);
      const equal = compared.filter(({ operator }) => operator === "=");
      // A documented join that names no foreign field fits whatever columns the query compares.
      const isThisJoin = ({ foreignField }: DatasetJoin) =>
        !foreignField || equal.some(({ name }) => sameName(name, foreignField));
      // With a documented foreign field `user_id`, `ON a.id = b.user_id` goes on to the report,
      // while `ON a.id = b.other_id` is taken for a different join and skipped. A condition
      // without any equality on this table cannot be told apart in this way, so it goes on too.
      if (equal.length > 0 && !documented.some(isThisJoin)) continue;

      // A range comparison on a time column in ON usually marks an as-of metric, so the message
      // then also says where to keep that comparison.
      const asOfAdvice = compared.some((column) => isTemporal(column, documented))
        ? " For as-of metrics, keep the temporal condition inside a conditional aggregate (for example, COUNT(CASE WHEN ... THEN 1 END))."
        : "";
      context.report(
        Severity.Warning,
        tableRange(context, table),
        `Join to '${qualifiedTableName(table)}' is configured as enrichment with preserveBasePopulation=true, but query uses INNER JOIN. This can drop base rows and skew denominators. Use LEFT JOIN to preserve cohort rows.${asOfAdvice}`,
      );
    }
  }
}

/**
 * Decides only for joins that have no ON. `FROM a, b` without WHERE needs a condition, but any
 * WHERE in the same SELECT excuses the comma, whatever that WHERE compares.
 */
function needsCondition(join: ScopeJoin, { select }: QueryScope): boolean {
  if (join.kind === "CROSS" || join.using.length > 0 || isNaturalJoin(join)) return false;
  // These joins pair rows by nearness or by position. POSITIONAL is looked for in both fields, so
  // it is found whichever of them holds it.
  if (join.method === "ASOF" || [join.kind, join.method].includes("POSITIONAL")) return false;
  // A join without any keyword is the comma in `FROM a, b WHERE …`, whose condition is in WHERE.
  return !(join.kind === "" && join.side === "" && hasAny(select, "where"));
}

/**
 * One operand of the equality in ON, resolved to its table.
 */
interface JoinSide {
  readonly table: string;
  readonly column: string;
  /**
   * Undefined if the table has no catalogue entry. The report that no join is documented needs
   * this value on both sides.
   */
  readonly dataset: CatalogTable | undefined;
}

/**
 * Stays silent unless both operands resolve to columns of known relations, so `ON a.id = 5` is not
 * judged. "no_match" means that a join is documented, but by other columns. "no_joins" means that
 * the catalogue gives no pair of columns for these two tables.
 */
function checkDocumentedJoin(
  context: RuleContext,
  table: ScopeTable,
  on: SqlAstNode,
  scope: QueryScope,
): void {
  const left = joinSideOf(child(on), scope);
  const right = joinSideOf(child(on, "expression"), scope);
  if (!left || !right) return;
  const match = matchDocumentedJoin(left, right, context.catalog);
  const tables = `'${left.table}' and '${right.table}'`;
  const report = (message: string) =>
    context.report(Severity.Warning, tableRange(context, table), message, {
      data: { actionType: "triggerReactUI", tableName: table.name },
    });
  if (match === "no_match") {
    report(
      `Join condition '${left.column} = ${right.column}' does not match any documented join between ${tables}.`,
    );
  } else if (match === "no_joins" && left.dataset && right.dataset) {
    // A self join has the same key on both sides. It is not reported for lacking documentation,
    // because only links between different tables are expected there.
    if (left.dataset.key !== right.dataset.key) {
      report(`No documented semantic join between ${tables}.`);
    }
  }
}

/**
 * Undefined makes the caller skip the whole join. This happens for anything that is not a column,
 * for a column whose relation is not found, and for a column that is used with a path.
 */
function joinSideOf(operand: MaybeNode, scope: QueryScope): JoinSide | undefined {
  const use = operand && columnUseOf(operand, scope);
  if (!use?.relation || use.hasPath) return undefined;
  const { relation, name: column } = use;
  return { table: qualifiedTableName(relation), column, dataset: relation.dataset };
}

/**
 * Tries the structured pairs of columns first and the documented SQL texts second. Only when both
 * fail does the number of pairs choose between "no_joins" and "no_match".
 */
function matchDocumentedJoin(left: JoinSide, right: JoinSide, catalog: CatalogTables) {
  // A join may be documented at either of its two tables, so both entries are read.
  const pairs = [...documentedPairs(left, right), ...documentedPairs(right, left)];
  const fits = (one: string | undefined, other: string | undefined) =>
    sameName(one, left.column) && sameName(other, right.column);
  // Tries each pair both ways round, since an equality has no direction: the pair `user_id`, `id`
  // fits `a.user_id = b.id` as well as `b.id = a.user_id`.
  if (pairs.some(([one, other]) => fits(one, other) || fits(other, one))) return "match";

  // Compares whole texts, so names must agree in case and spacing with the normalized
  // documentation. Both `orders.user_id = users.id` and the bare `user_id = id` are looked up.
  const isDocumented = (one: JoinSide, other: JoinSide) =>
    predicatesOf(catalog).has(`${one.table}.${one.column} = ${other.table}.${other.column}`) ||
    predicatesOf(catalog).has(`${one.column} = ${other.column}`);
  if (isDocumented(left, right) || isDocumented(right, left)) return "match";
  return pairs.length === 0 ? "no_joins" : "no_match";
}

/**
 * The pairs of columns by which `from` is documented to join `to`. If a join is documented as SQL,
 * only the names of its columns are read, so it is included even if it leads to another table.
 */
function documentedPairs(from: JoinSide, to: JoinSide): string[][] {
  return Object.values(from.dataset?.entry.joins ?? {}).flatMap((join) => {
    const { localField, foreignField, foreignDatasetId, onSql } = join;
    // The three structured fields take precedence over `onSql`. If they are complete but lead to
    // another table, the join gives no pair at all.
    if (localField && foreignField && foreignDatasetId) {
      const leadsThere = foreignDatasetId === to.dataset?.entry.id;
      return leadsThere ? [[localField, foreignField]] : [];
    }
    // `o.user_id = u.id` splits into two sides and gives the pair `user_id`, `id`. A text with two
    // equalities splits into three parts and is left out, because one pair could not stand for it.
    const sides = normalizedPredicate(onSql ?? "").split("=");
    return sides.length === 2 ? [sides.map((side) => side.trim().split(".").at(-1)!)] : [];
  });
}

/**
 * Caches the set for each catalogue object and lets it go together with that object. The set is
 * not rebuilt, so the documented joins of a catalogue must not change after the first lookup.
 */
const predicates = new WeakMap<CatalogTables, ReadonlySet<string>>();

/**
 * The join conditions that are documented as SQL. They come from all entries, because the condition
 * may be documented at a third table.
 */
function predicatesOf(catalog: CatalogTables): ReadonlySet<string> {
  const texts =
    predicates.get(catalog) ??
    new Set(
      catalog
        .documentedJoins()
        .filter(({ onSql }) => onSql)
        .map(({ onSql }) => normalizedPredicate(onSql!)),
    );
  predicates.set(catalog, texts);
  return texts;
}

/**
 * Used both for the set of predicates and for the split into pairs, so that the two read a
 * documented text alike.
 */
const normalizedPredicate = (onSql: string) =>
  collapseWhitespace(expandTemplatePlaceholders(onSql));

/**
 * A join that leaves `preserveBasePopulation` out does not count, since the value must be exactly
 * true.
 */
const isEnrichment = ({ joinIntent, preserveBasePopulation }: DatasetJoin) =>
  joinIntent === "enrichment" && preserveBasePopulation === true;

interface ComparedColumn {
  readonly name: string;
  readonly operator: string;
}

/**
 * For `a.id = b.user_id AND b.created_at <= a.day` and the dataset of `b`, this gives `user_id`
 * with `=` and `created_at` with `<=`. Columns inside function calls are found too, because all
 * nodes of a conjunct are visited. Relations are told apart by the key of their dataset, so a self
 * join yields the columns of both sides.
 */
function comparedColumnsOf(on: SqlAstNode, { key }: CatalogTable, scope: QueryScope) {
  return splitConjuncts(on).flatMap((conjunct): ComparedColumn[] => {
    const operator = comparisonOperatorSymbols.get(conjunct.class);
    // A conjunct that is not a comparison, and so has no symbol, adds no columns.
    if (operator === undefined) return [];
    return allNodesOf(conjunct).flatMap((node) => {
      const use = columnUseOf(node, scope);
      return use?.relation?.dataset?.key === key ? [{ name: use.name, operator }] : [];
    });
  });
}

/**
 * Equalities never count as temporal. For other operators, either the ending of the name or a
 * documented temporal field is enough. A documented join without a temporal field or operator
 * accepts any value in its place.
 */
function isTemporal({ name, operator }: ComparedColumn, documented: readonly DatasetJoin[]) {
  if (operator === "=" || operator === "!=") return false;
  return (
    /(_at|_date|_time|timestamp|created|updated)$/i.test(name) ||
    documented.some(
      ({ temporalField, temporalOperator }) =>
        (!temporalField || sameName(temporalField, name)) &&
        (!temporalOperator || temporalOperator === operator),
    )
  );
}
