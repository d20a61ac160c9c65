/** Warns of an alias that carries the name of a documented measure but computes something else. */
import { Effect } from "effect";
import type { DatasetMeasure } from "../sql/dataset-catalog.ts";
import { Severity, sqlDiagnostic, type SqlDiagnostic } from "./diagnostics.ts";
import { onlyOne } from "./only-one.ts";
import { SqlParser } from "./parse-client.ts";
import { statementsOf } from "./parse-reply.ts";
import { renderMeasureSql } from "./rules/semantic-fields.ts";
import type { CatalogTables } from "./scopes/catalog-tables.ts";
import {
  columnUseOf,
  qualifiedTableName,
  type QueryScope,
  type SelectAlias,
  unqualifiedColumnCandidates,
} from "./scopes/scope.ts";
import {
  expandTemplatePlaceholders,
  maskSqlForDialect,
  withoutTablePlaceholders,
} from "./sql-text.ts";
import {
  children,
  type ColumnReference,
  columnReferenceOf,
  sameName,
  type SqlAstNode,
  structuralFingerprint,
} from "./syntax-tree.ts";
import { firstTextRange, nodeRange } from "./text-ranges.ts";

export const checkMeasureAliases = Effect.fnUntraced(function* (
  scopes: readonly QueryScope[],
  catalog: CatalogTables,
  sql: string,
) {
  const diagnostics: SqlDiagnostic[] = [];
  for (const scope of scopes) {
    for (const item of scope.selectAliases) {
      const { alias, aliasIdentifier } = item;
      const match = matchAliasMeasure(alias, scope);
      if (!match || !(yield* contradicts(item, scope, match, catalog))) continue;
      diagnostics.push(
        sqlDiagnostic(
          Severity.Warning,
          nodeRange(aliasIdentifier, alias, sql) ?? firstTextRange(sql, [alias], new Set()),
          `Alias '${alias}' matches measure '${match.measure.name}', but this expression does not match the documented measure definition '${match.measure.sql}'`,
        ),
      );
    }
  }
  return diagnostics;
});

interface TableMeasure {
  readonly key: string;
  readonly measure: DatasetMeasure;
}

function matchAliasMeasure(alias: string, scope: QueryScope): TableMeasure | undefined {
  const wanted = measureNameKey(alias);
  // The key of a name in a non-Latin script is empty, so all such names would match each other.
  if (wanted === "") return undefined;
  return onlyOne(
    scope.relations.flatMap(({ dataset }) => {
      const measure = Object.entries(dataset?.entry.measures ?? {}).find(
        ([key, { name }]) => measureNameKey(key) === wanted || measureNameKey(name) === wanted,
      )?.[1];
      return dataset && measure ? [{ key: dataset.key, measure }] : [];
    }),
  );
}

const measureNameKey = (text: string) =>
  text
    .toLowerCase()
    .replace(/\W+/g, "_")
    .replace(/^_+|_+$/g, "");

/** Whether the expression computes something else than the measure. False if that is uncertain. */
const contradicts = Effect.fnUntraced(function* (
  { alias, expression }: SelectAlias,
  scope: QueryScope,
  { key, measure }: TableMeasure,
  catalog: CatalogTables,
) {
  if (!measure.sql || sameName(columnReferenceOf(expression)?.name, alias)) return false;
  const written = expressionFingerprint(expression, (column) => tableInScope(column, scope));
  if (written === undefined) return false;

  const tableInMeasure = (_column: SqlAstNode, { qualifier }: ColumnReference) =>
    qualifier === undefined || sameName(qualifier, key.split(".").at(-1))
      ? key
      : (catalog.find(qualifier)?.key ?? qualifier);
  // A measure of type sum may be documented as `amount` alone, while a query must write
  // `SUM(amount)`. Both texts count as a match.
  const stored = expandTemplatePlaceholders(withoutTablePlaceholders(measure.sql));
  for (const text of new Set([stored, renderMeasureSql(measure, catalog.dialect)])) {
    const documented = yield* parseMeasureExpression(text, catalog.dialect);
    if (!documented || expressionFingerprint(documented, tableInMeasure) === written) return false;
  }
  return true;
});

const parseMeasureExpression = Effect.fnUntraced(function* (text: string, dialect?: string) {
  if (maskSqlForDialect(text, dialect)?.statementSeparators.length !== 0) return undefined;
  const parser = yield* SqlParser;
  const [select] = statementsOf(yield* parser.parseSql(`SELECT ${text}`, dialect)) ?? [];
  return select?.class === "Select" ? children(select)[0] : undefined;
});

/** A fingerprint that includes the columns' tables. Undefined if one of the tables is unknown. */
function expressionFingerprint(
  expression: SqlAstNode,
  tableOf: (column: SqlAstNode, reference: ColumnReference) => string | undefined,
): string | undefined {
  let isBound = true;
  const print = structuralFingerprint(expression, (node) => {
    if (node.class !== "Column") return undefined;
    const reference = columnReferenceOf(node);
    const table = reference && tableOf(node, reference);
    isBound &&= table !== undefined;
    return `(Column table:${table} name:${reference?.name.toLowerCase()})`;
  });
  return isBound ? print : undefined;
}

function tableInScope(column: SqlAstNode, scope: QueryScope): string | undefined {
  const { name, qualifier, relation } = columnUseOf(column, scope)!;
  if (qualifier === undefined) {
    return onlyOne(unqualifiedColumnCandidates(name, scope.relations))?.dataset?.key;
  }
  return relation ? (relation.dataset?.key ?? qualifiedTableName(relation)) : qualifier;
}
