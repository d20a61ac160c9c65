/** Runs all checks on each statement, in a fixed order. Findings are never sorted or removed. */
import { aggregateNamesForDialect } from "../../sql/catalogs/dialect-words.ts";
import { type SqlAnalysisOptions, sqlDiagnostic, type SqlDiagnostic } from "../diagnostics.ts";
import type { CatalogTables } from "../scopes/catalog-tables.ts";
import { flattenScopeTree, type QueryScope } from "../scopes/scope.ts";
import { maskSqlForDialect } from "../sql-text.ts";
import { type SqlAstNode, walkCarrying } from "../syntax-tree.ts";
import { checkArrayCastToString, checkBigQueryJsonPath, checkExtractInterval } from "./bigquery.ts";
import { checkJoinConditionColumns, checkSelectColumns } from "./columns.ts";
import type { RuleContext, ScopedNode } from "./context.ts";
import { checkGroupByColumns } from "./grouping.ts";
import { checkEnrichmentJoins, checkJoins } from "./joins.ts";
import { checkPerformance } from "./performance.ts";
import { analyzeColumnProfileConditions } from "./profiles/profile-checks.ts";
import * as redshift from "./redshift.ts";
import { checkReservedKeywordIdentifiers } from "./reserved-words.ts";
import { checkSnowflakeStringAgg } from "./snowflake.ts";
import { checkStarRocksJsonGrouping } from "./starrocks.ts";
import { checkUnknownTables } from "./tables.ts";
import { checkArgumentCounts, checkComparisonTypes } from "./types.ts";
import { checkWindowPlacement } from "./windows.ts";

/**
 * runSqlRules sets up the values shared by the whole run, then adds the scopes and nodes of each
 * statement to get the context that goes to every entry of CHECKS. The checks return nothing and
 * push their findings into one array through context.report, so the order of the statements and of
 * CHECKS is the order of the result. The wrappers `only` and `semantic` look at the context when a
 * check is called, which lets one list serve all dialects and options. The `claimed` set and the
 * cached masked SQL are also shared across statements.
 */
type Check = (context: RuleContext) => void;

/**
 * Moving an entry changes the order of the findings. The list calls `only` and `semantic` while
 * the module loads, which works because function declarations are hoisted; as constants further
 * down they would throw here.
 */
const CHECKS: readonly Check[] = [
  checkUnknownTables,
  checkJoins,
  semantic(checkEnrichmentJoins),
  checkJoinConditionColumns,
  semantic(checkSelectColumns),
  checkComparisonTypes,
  analyzeColumnProfileConditions,
  only(["bigquery", undefined], checkExtractInterval),
  only(["bigquery"], checkArrayCastToString),
  only(["bigquery"], checkBigQueryJsonPath),
  only(["starrocks"], checkStarRocksJsonGrouping),
  only(["redshift"], redshift.checkRedshiftSuperJsonFunctions),
  only(["redshift"], redshift.checkRedshiftJsonPathQuotes),
  only(["redshift"], redshift.checkRedshiftWithinGroupOrdering),
  only(["redshift"], redshift.checkRedshiftArrayAgg),
  only(["snowflake"], checkSnowflakeStringAgg),
  only(["redshift"], redshift.checkRedshiftOrderedSetWithCountDistinct),
  only(["redshift"], redshift.checkRedshiftColonNotation),
  only(["redshift"], redshift.checkRedshiftCaseLiterals),
  only(["redshift"], redshift.checkRedshiftSetOperationLimit),
  only(["redshift"], redshift.checkRedshiftConcatLiterals),
  checkArgumentCounts,
  checkGroupByColumns,
  checkPerformance,
  checkWindowPlacement,
  checkReservedKeywordIdentifiers,
];

/** `statements` pairs each statement with its outermost scope. */
export function runSqlRules(
  statements: readonly ScopedNode[],
  catalog: CatalogTables,
  sql: string,
  options: SqlAnalysisOptions,
): SqlDiagnostic[] {
  const { dialect } = catalog;
  const diagnostics: SqlDiagnostic[] = [];
  // Filled by the first call of maskedSql and reused after that, so the SQL is masked at most once
  // per run, and not at all if no check asks for it.
  let masked: string | undefined;
  const run: Omit<RuleContext, "nodes" | "scopes"> = {
    catalog,
    sql,
    // Changes only ASCII letters: others can get longer in upper case, which would shift offsets.
    maskedSql: () =>
      (masked ??= (maskSqlForDialect(sql, dialect)?.sql ?? sql).replace(/[a-z]+/g, (word) =>
        word.toUpperCase(),
      )),
    dialect,
    aggregateNames: aggregateNamesForDialect(dialect),
    options,
    claimed: new Set(),
    // The fields of `more`, such as code and data, are spread last and win over those of the basic
    // diagnostic.
    report: (severity, range, message, more) =>
      void diagnostics.push({ ...sqlDiagnostic(severity, range, message), ...more }),
  };
  for (const { node, scope } of statements) {
    const scopes = flattenScopeTree(scope);
    // The copy is shallow, so each statement's context holds the same `claimed` set and the same
    // report function.
    const context = { ...run, scopes, nodes: scopedNodesOf(node, scopes) };
    for (const check of CHECKS) check(context);
  }
  return diagnostics;
}

function scopedNodesOf(statement: SqlAstNode, scopes: readonly QueryScope[]): ScopedNode[] {
  const bySelect = new Map(scopes.map((scope) => [scope.select, scope]));
  const nodes: ScopedNode[] = [];
  // The scope returned for a node is handed on to the nodes below it. The walk starts with the
  // first scope, so the list must not be empty and must begin with the outermost one.
  walkCarrying(statement, scopes[0]!, (node, around) => {
    // A SELECT that has a scope switches to it, including for its own entry. In `SELECT 1 FROM
    // (SELECT a FROM t)`, the inner SELECT and `a` get the inner scope, and the literal 1 keeps
    // the outer one.
    const scope = bySelect.get(node) ?? around;
    nodes.push({ node, scope });
    return scope;
  });
  return nodes;
}

/**
 * An undefined entry in `dialects` makes the check run when no dialect is set.
 */
function only(dialects: readonly (string | undefined)[], check: Check): Check {
  return (context) => {
    if (dialects.includes(context.dialect)) check(context);
  };
}

function semantic(check: Check): Check {
  return (context) => {
    if (!context.options.skipSemanticValidation) check(context);
  };
}
