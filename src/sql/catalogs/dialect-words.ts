/**
 * Tells which words a dialect reserves, and which of its functions are aggregates. Nothing here
 * loads the dialect's catalog: until `getSqlDialectReference` has done so, no word is reserved, and
 * only the built-in aggregates are known.
 */
import { cachedSqlDialectReference, type SqlDialectReference } from "./dialect-reference.ts";
import type { SqlFunctionDoc } from "./format.ts";

/** The functions that count as aggregates in every dialect. */
export const builtinAggregateNames: ReadonlySet<string> = new Set(
  `COUNT COUNTIF COUNT_IF SUM AVG MIN MAX ARRAY_AGG ARRAYAGG JSON_AGG JSONAGG JSONB_AGG JSONBAGG
  STRING_AGG STRINGAGG GROUP_CONCAT GROUPCONCAT LISTAGG BOOL_AND BOOLAND BOOL_OR BOOLOR
  PERCENTILE_CONT PERCENTILE_DISC ANY_VALUE STDDEV STDDEV_POP STDDEV_SAMP VARIANCE VAR_POP VAR_SAMP
  APPROX_COUNT_DISTINCT APPROX_QUANTILE APPROX_QUANTILES BIT_AND BIT_OR BIT_XOR CORR COVAR_POP
  COVAR_SAMP COLLECT_LIST COLLECT_SET HLL_UNION_AGG NDV`.split(/\s+/),
);

/** Upper-case names of aggregates that a dialect's catalog lacks, or lists in another category. */
export const furtherAggregateName =
  /^(?:(?:FIRST|LAST)(?:_VALUE)?|PERCENTILE|(?:REGR|APPROX|APPROXIMATE)_\w+|\w+_AGG|ST_EXTENT|INTERSECT_COUNT|BITMAP_INTERSECT|(?:BITMAP|HLL|PERCENTILE)_UNION\w*|(?:DATASKETCHES_)?HLL(?:_ACCUMULATE|_COMBINE|_CREATE_SKETCH)?|HLL_COUNT\.(?:INIT|MERGE\w*)|KLL_QUANTILES\.(?:INIT|MERGE)\w*|MINHASH(?:_COMBINE)?)$/;

/** Some vendors list these functions as aggregates, but they only tell how a row was grouped. */
export const groupingFunctionNames: ReadonlySet<string> = new Set(["GROUPING", "GROUPING_ID"]);

const NO_NAMES: ReadonlySet<string> = new Set();
const AGGREGATE_CATEGORY = /^(?:approximate |statistical )?aggregate$/i;

export function isReservedKeyword(identifier: string, dialect?: string): boolean {
  const reference = cachedSqlDialectReference(dialect);
  return reference !== undefined && reservedKeywordSet(reference).has(identifier.toUpperCase());
}

/** The aggregates in the dialect's catalog, as `isAggregateName` needs them. */
export function aggregateNamesForDialect(dialect?: string): ReadonlySet<string> {
  const reference = cachedSqlDialectReference(dialect);
  return reference === undefined ? NO_NAMES : aggregateFunctionNameSet(reference);
}

export function isAggregateName(name: string, dialectAggregateNames: ReadonlySet<string>): boolean {
  const upper = name.toUpperCase();
  if (groupingFunctionNames.has(upper)) return false;
  return builtinAggregateNames.has(upper) || dialectAggregateNames.has(upper);
}

export function isAggregateFunctionDoc({ category, docPath }: SqlFunctionDoc): boolean {
  return category === undefined
    ? docPath.startsWith("aggregate-functions/")
    : AGGREGATE_CATEGORY.test(category.trim());
}

export const reservedKeywordSet = upperCaseSetOf(({ keywords }) =>
  keywords.filter(({ reserved }) => reserved).map(({ keyword }) => keyword),
);

export const aggregateFunctionNameSet = upperCaseSetOf(({ functions }) =>
  functions.filter(isAggregateFunctionDoc).map(({ name }) => name),
);

/**
 * Returns a function that turns a dialect's words into an upper-case set. It computes the set only
 * once for each dialect.
 */
function upperCaseSetOf(words: (reference: SqlDialectReference) => readonly string[]) {
  const sets = new WeakMap<SqlDialectReference, ReadonlySet<string>>();
  return (reference: SqlDialectReference): ReadonlySet<string> => {
    const known = sets.get(reference);
    if (known) return known;
    const set = new Set(words(reference).map((word) => word.toUpperCase()));
    sets.set(reference, set);
    return set;
  };
}
