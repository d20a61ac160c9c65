/**
 * Analyses a SQL text: parses it, runs all checks and returns their findings. It never fails,
 * because an error becomes a finding too.
 */
import { Cause, Context, Effect, Layer } from "effect";
import { errorMessageWithCause } from "../base/error-cause.ts";
import { getSqlDialectReference } from "../sql/catalogs/dialect-reference.ts";
import type { DatasetCatalog } from "../sql/dataset-catalog.ts";
import {
  Severity,
  type SqlAnalysisOptions,
  sqlDiagnostic,
  type SqlDiagnostic,
} from "./diagnostics.ts";
import { checkMeasureAliases } from "./measure-aliases.ts";
import { layerParser, layerParserTransport, SqlParser } from "./parse-client.ts";
import { statementsOf, syntaxErrorOf } from "./parse-reply.ts";
import { runSqlRules } from "./rules/rule-runner.ts";
import { buildQueryScope } from "./scopes/build-scope.ts";
import { CatalogTables } from "./scopes/catalog-tables.ts";
import { flattenScopeTree } from "./scopes/scope.ts";
import { rangeAtStart } from "./text-ranges.ts";

export class SqlAnalysis extends Context.Tag("sql-language-server/SqlAnalysis")<
  SqlAnalysis,
  {
    /** If the parse service fails, there are no findings, and a warning is logged. */
    readonly analyzeTableSql: (
      sql: string,
      catalog: DatasetCatalog,
      dialect?: string,
      options?: SqlAnalysisOptions,
    ) => Effect.Effect<readonly SqlDiagnostic[]>;
  }
>() {}

/** Provides the analysis, and also the parser for other operations. Needs `SqlParserConfig`. */
export const layerSqlAnalysis = Layer.effect(
  SqlAnalysis,
  Effect.map(SqlParser, (parser) => ({
    analyzeTableSql: (sql, catalog, dialect, options = {}) =>
      analyze(sql, new CatalogTables(catalog, dialect, options.unresolvedTables), options).pipe(
        Effect.provideService(SqlParser, parser),
        Effect.catchAllCause((cause) =>
          Effect.succeed([failureOfAnalysis(sql, Cause.squash(cause))]),
        ),
        Effect.withSpan("analyzeTableSql"),
      ),
  })),
).pipe(Layer.provideMerge(layerParser), Layer.provide(layerParserTransport));

/** The only finding that is returned when the analysis itself fails. */
export const failureOfAnalysis = (sql: string, thrown: unknown) =>
  errorOfWholeText(sql, `Error analyzing SQL: ${errorMessageWithCause(thrown)}`);

const analyze = Effect.fnUntraced(function* (
  sql: string,
  catalog: CatalogTables,
  options: SqlAnalysisOptions,
) {
  const { dialect } = catalog;
  // Loads the dialect's functions and keywords. If that fails, the checks know only the functions
  // that all dialects share.
  yield* Effect.ignore(Effect.tryPromise(() => getSqlDialectReference(dialect)));
  const parser = yield* SqlParser;
  const reply = yield* parser.parseSql(sql, dialect);
  if (reply == null) {
    yield* Effect.logWarning("sqlglot_parse_failure", dialect);
    return [];
  }
  const syntaxError = syntaxErrorOf(reply);
  if (syntaxError !== undefined) return [errorOfWholeText(sql, syntaxError)];
  const trees = statementsOf(reply);
  if (!trees) return yield* Effect.dieMessage("The parse service answered with no statements");

  const statements = trees.map((node) => ({ node, scope: buildQueryScope(node, catalog) }));
  const diagnostics = runSqlRules(statements, catalog, sql, options);
  if (options.skipSemanticValidation) return diagnostics;
  const scopes = statements.flatMap(({ scope }) => flattenScopeTree(scope));
  return [...diagnostics, ...(yield* checkMeasureAliases(scopes, catalog, sql))];
});

const errorOfWholeText = (sql: string, message: string) =>
  sqlDiagnostic(Severity.Error, rangeAtStart(sql.length), message);
