/** The reference catalog of DuckDB. */
import { aggregateFunctions } from "./duckdb/aggregate.ts";
import { dateTimeFunctions } from "./duckdb/date-time.ts";
import { jsonFunctions } from "./duckdb/json.ts";
import { listFunctions } from "./duckdb/list.ts";
import { mathFunctions } from "./duckdb/math.ts";
import { stringFunctions } from "./duckdb/string.ts";
import { tableFunctions } from "./duckdb/table.ts";
import { windowFunctions } from "./duckdb/window.ts";
import {
  type FunctionEntry,
  functionDocs,
  keywords,
  type SqlFunctionDoc,
  type SqlKeywordEntry,
} from "./format.ts";

/**
 * In DuckDB's documentation, a function's anchor is its whole call: "list_slicelist-begin" for
 * `list_slice(list, begin)`.
 */
const onPage =
  (page: string) =>
  ({ signature }: FunctionEntry) => {
    // Cuts the signature at " OVER" or " ->", whichever comes first, so that only the call is
    // left: "LIST_SLICE(list, begin, end) -> list" becomes "list_slice(list, begin, end)". The
    // pattern is case-sensitive and has to run before the lower-casing, or it would no longer find
    // " OVER". The space in front of the arrow is part of the pattern too, so a signature has to
    // be written with it.
    const call = signature.replace(/( OVER| ->).*/, "").toLowerCase();
    // Brackets, commas and dots vanish without leaving a gap, which joins the name to its first
    // parameter: "list_slicelist begin end". Underscores stay because `\w` includes them. The trim
    // matters for signatures that end in dots: "json_array(value, ...)" leaves "json_arrayvalue "
    // with a space at its end, which would otherwise turn into a trailing hyphen.
    const words = call.replace(/[^\w -]/g, "").trim();
    // Every remaining space becomes one hyphen, so the example ends as
    // "sql/functions/list#list_slicelist-begin-end". Renaming a parameter in a signature therefore
    // changes the link as well.
    return `${page}#${words.replaceAll(" ", "-")}`;
  };

/**
 * The first argument names the group, and it is more than a heading: `isAggregateFunctionDoc`
 * accepts "Aggregate" but none of the other names used here. Renaming it to "Aggregates", for
 * instance, would take LIST and ARG_MAX out of DuckDB's aggregate names. A function must stand in
 * the group whose page describes it, since the page and the signature together form its link.
 * Entries described elsewhere carry a `docPath` of their own.
 */
export const FUNCTIONDOCS: readonly SqlFunctionDoc[] = [
  ...functionDocs("Aggregate", onPage("sql/aggregates"), aggregateFunctions),
  ...functionDocs("Date & Time", onPage("sql/functions/date"), dateTimeFunctions),
  ...functionDocs("JSON", onPage("extensions/json/json_functions"), jsonFunctions),
  ...functionDocs("List", onPage("sql/functions/list"), listFunctions),
  ...functionDocs("Math", onPage("sql/functions/numeric"), mathFunctions),
  ...functionDocs("String", onPage("sql/functions/char"), stringFunctions),
  ...functionDocs("Table", onPage("sql/functions/list"), tableFunctions),
  ...functionDocs("Window", onPage("sql/window_functions"), windowFunctions),
];

/** A "*" marks a reserved keyword. */
export const KEYWORDS: readonly SqlKeywordEntry[] = keywords(`
  ALL*, ALTER, AND*, ANY, AS*, ASC, ASOF, ATTACH, BETWEEN*, BY, CALL, CASE*, CAST*, COLUMN*,
  COLUMNS, COPY, CREATE*, CROSS*, CURRENT_DATE*, CURRENT_TIME*, CURRENT_TIMESTAMP*, DATABASE,
  DEFAULT*, DELETE, DESC, DETACH, DISTINCT*, DROP, ELSE*, END*, EXCEPT*, EXCLUDE, EXISTS, EXPLAIN,
  EXPORT, FALSE*, FILTER, FOLLOWING, FOR, FROM*, FULL*, GLOB, GROUP*, GROUPING, HAVING*, ILIKE,
  IMPORT, IN*, INNER*, INSERT, INTERSECT*, INTO, IS*, JOIN*, LATERAL, LEFT*, LIKE*, LIMIT, LOAD,
  MACRO, NATURAL*, NOT*, NULL*, NULLS, OF, OFFSET, ON*, OR*, ORDER*, OUTER*, OVER, PARTITION,
  PIVOT, POSITIONAL, PRECEDING, PRIMARY*, QUALIFY, RECURSIVE, REFERENCES*, REPLACE, RIGHT*,
  ROLLUP, ROW, ROWS, SAMPLE, SECRET, SELECT*, SEMI, SET, SHOW, SIMILAR, STRUCT, SUMMARIZE, TABLE*,
  THEN*, TO, TRUE*, TRY_CAST, UNBOUNDED, UNION*, UNIQUE*, UNPIVOT, UPDATE, USE, USING*, VALUES,
  VIEW, WHEN*, WHERE*, WINDOW, WITH*, WITHIN
`);

/**
 * Other names of a type are entries in their own right, because a query may use any of them: INT4
 * and INT stand beside INTEGER, and TEXT and STRING beside VARCHAR. The digit in INT8 counts
 * bytes, so it means BIGINT and not TINYINT. "TIMESTAMP WITH TIME ZONE" is a single entry that
 * contains spaces, so code that compares single words will not find it. Types with parameters
 * appear by name only, as in DECIMAL. The loader reads this list by its exported name.
 */
export const TYPES: readonly string[] = [
  "TINYINT",
  "INT1",
  "SMALLINT",
  "INT2",
  "SHORT",
  "INTEGER",
  "INT",
  "INT4",
  "INT8",
  "SIGNED",
  "BIGINT",
  "LONG",
  "HUGEINT",
  "UHUGEINT",
  "UTINYINT",
  "USMALLINT",
  "UINTEGER",
  "UBIGINT",
  "FLOAT",
  "FLOAT4",
  "REAL",
  "DOUBLE",
  "FLOAT8",
  "DECIMAL",
  "NUMERIC",
  "VARCHAR",
  "CHAR",
  "BPCHAR",
  "TEXT",
  "STRING",
  "BLOB",
  "BYTEA",
  "BINARY",
  "VARBINARY",
  "BOOLEAN",
  "BOOL",
  "LOGICAL",
  "DATE",
  "TIME",
  "TIMETZ",
  "TIMESTAMP",
  "TIMESTAMPTZ",
  "TIMESTAMP WITH TIME ZONE",
  "TIMESTAMP_S",
  "TIMESTAMP_MS",
  "TIMESTAMP_NS",
  "INTERVAL",
  "UUID",
  "JSON",
  "BIT",
  "BITSTRING",
  "STRUCT",
  "MAP",
  "UNION",
  "ENUM",
];
