/** The messages for a query that uses a dimension or a measure as if it were a column. */
import {
  aggregateNamesForDialect,
  isAggregateName,
  isReservedKeyword,
} from "../../sql/catalogs/dialect-words.ts";
import type { DatasetDimension, DatasetMeasure } from "../../sql/dataset-catalog.ts";
import { Severity } from "../diagnostics.ts";
import {
  type CatalogTable,
  fieldUnderKey,
  findPhysicalColumn,
  physicalColumnsOf,
} from "../scopes/catalog-tables.ts";
import {
  expandTemplatePlaceholders,
  hasTopLevelCallTo,
  isPlainIdentifier,
  stripSqlComments,
  unquoteCalledIdentifiers,
  unquoteIdentifier,
  withoutTablePlaceholders,
} from "../sql-text.ts";
import { columnLabel, type ColumnReference, sameName } from "../syntax-tree.ts";
import type { RuleContext } from "./context.ts";

export interface Problem {
  readonly severity: Severity;
  readonly message: string;
}

/** Checks a name in a select list that is no physical column of its table. */
export function applySemanticFieldRules(
  { options, dialect }: RuleContext,
  table: CatalogTable,
  column: ColumnReference,
  aggregator: string | undefined,
): Problem | undefined {
  const { key, entry } = table;
  const { name } = column;
  const find = options.physicalColumnsOnly ? findSemanticField : fieldUnderKey;
  const measure = find(entry.measures, name);
  if (!measure && !find(entry.dimensions, name)) {
    return error(
      `Field '${columnLabel(column)}' is not a defined dimension or measure in table '${key}'`,
    );
  }
  if (options.physicalColumnsOnly) return physicalColumnMisuse(table, name, dialect);

  if (measure && aggregator === undefined) {
    return error(
      `'${name}' is a measure of table '${key}' and cannot be selected like a column. Use its SQL: ${renderMeasureSql(measure, dialect)}.`,
    );
  }
  if (measure) {
    return /^(sum|count|runningtotal|avg|min|max|number)$/i.test(measure.type)
      ? error(`Cannot nest ${aggregator}(...) on measure '${name}' (type='${measure.type}')`)
      : undefined;
  }
  if (aggregator === undefined || (aggregator === "SUM" && name === "amount")) return undefined;
  return {
    severity: Severity.Warning,
    message: `You used ${aggregator}(${name}), but '${name}' is not declared as a measure in table '${key}'`,
  };
}

/** Checks a name in a query that goes to the warehouse, which knows no dimensions or measures. */
export function physicalColumnMisuse(
  table: CatalogTable,
  name: string,
  dialect: string | undefined,
): Problem | undefined {
  const { key, entry } = table;
  if (physicalColumnsOf(entry).length === 0 || findPhysicalColumn(entry, name)) return undefined;
  const measure = findSemanticField(entry.measures, name);
  if (measure) {
    return error(
      `'${name}' is a semantic measure, not a column of '${key}'. Use its SQL: ${renderMeasureSql(measure, dialect)}.`,
    );
  }
  const dimension = findSemanticField(entry.dimensions, name);
  return dimension && describeDimensionMisuse(table, name, dimension, dialect);
}

/**
 * The SQL that computes a measure. If the documented SQL has no aggregate function, the one that
 * the measure's type stands for is added.
 */
export function renderMeasureSql(measure: DatasetMeasure, dialect: string | undefined): string {
  const sql = runnableSql(measure.sql ?? "", dialect);
  const aggregates = (name: string) => isAggregateName(name, aggregateNamesForDialect(dialect));
  if (hasTopLevelCallTo(unquoteCalledIdentifiers(sql, dialect) ?? "", aggregates)) return sql;
  const type = measure.type?.toUpperCase() ?? "";
  if (type === "COUNT") return `COUNT(${sql || "*"})`;
  if (/^COUNT(_DISTINCT(_APPROX)?|DISTINCT(APPROX)?)$/.test(type)) return `COUNT(DISTINCT ${sql})`;
  return /^(SUM|AVG|MIN|MAX)$/.test(type) ? `${type}(${sql})` : sql;
}

function describeDimensionMisuse(
  { key, entry }: CatalogTable,
  name: string,
  dimension: DatasetDimension,
  dialect: string | undefined,
): Problem {
  const sql = runnableSql(dimension.sql?.trim() || dimension.name, dialect);
  const column = bareIdentifierOf(sql, dialect);
  if (column === undefined || findPhysicalColumn(entry, column)) {
    return error(
      `'${name}' is a semantic dimension, not a column of '${key}'. Use its SQL: ${sql}.`,
    );
  }
  const withSql = sameName(column, name) ? "" : ` with SQL '${sql}'`;
  return {
    severity: Severity.Warning,
    message: `'${name}' is defined as a dimension${withSql}, but '${key}' has no '${column}' column in the catalog. The definition may be broken, or the catalog's column list may be stale.`,
  };
}

function findSemanticField<Field extends { readonly name: string }>(
  fields: Readonly<Record<string, Field>> | undefined,
  name: string,
): Field | undefined {
  return (
    fieldUnderKey(fields, name) ??
    Object.entries(fields ?? {}).find(
      ([key, field]) => sameName(key, name) || sameName(field.name, name),
    )?.[1]
  );
}

/**
 * Turns documented SQL into SQL that the user can copy into a query, without comments and
 * placeholders such as `${TABLE}.`.
 */
function runnableSql(documented: string, dialect: string | undefined): string {
  return stripSqlComments(
    expandTemplatePlaceholders(withoutTablePlaceholders(documented)),
    dialect,
  );
}

function bareIdentifierOf(sql: string, dialect: string | undefined): string | undefined {
  if (!isPlainIdentifier(sql)) return unquoteIdentifier(sql, dialect);
  const isValue = /^(NULL|TRUE|FALSE|CURRENT_(DATE|TIME|TIMESTAMP)|LOCALTIME(STAMP)?)$/i.test(sql);
  return isValue || isReservedKeyword(sql, dialect) ? undefined : sql;
}

const error = (message: string): Problem => ({ severity: Severity.Error, message });
