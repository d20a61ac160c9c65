/** The reference catalog of Snowflake. */
import {
  type FunctionEntry,
  functionDocs,
  keywords,
  type SqlFunctionDoc,
  type SqlKeywordEntry,
} from "./format.ts";
import { aggregateFunctions } from "./snowflake/aggregate.ts";
import { conditionalFunctions } from "./snowflake/conditional.ts";
import { conversionFunctions } from "./snowflake/conversion.ts";
import { dateTimeFunctions } from "./snowflake/date-time.ts";
import { mathFunctions } from "./snowflake/math.ts";
import { semiStructuredFunctions } from "./snowflake/semi-structured.ts";
import { windowFunctions } from "./snowflake/window.ts";

/**
 * Builds a documentation path from the name alone by lower-casing it and keeping underscores, so
 * APPROX_TOP_K becomes sql-reference/functions/approx_top_k. Renaming an entry therefore also
 * changes the path built here. A function documented under another function's page cannot be
 * expressed this way, which is why VARIANCE in the aggregate list carries a docPath that names
 * var_samp.
 */
const page = ({ name }: FunctionEntry) => `sql-reference/functions/${name.toLowerCase()}`;

/**
 * Flattens the per-topic lists into one array when the module loads, passing each through
 * functionDocs with its category label and the same path builder. The order of the spreads is the
 * order of the result, so Semi-structured entries come before Math ones. Spreading does not remove
 * duplicates: a name listed in two topics would be passed along twice. A new topic list has no
 * effect on this array until it is imported above and spread here with a label.
 */
export const FUNCTIONDOCS: readonly SqlFunctionDoc[] = [
  ...functionDocs("Aggregate", page, aggregateFunctions),
  ...functionDocs("Conditional", page, conditionalFunctions),
  ...functionDocs("Conversion", page, conversionFunctions),
  ...functionDocs("Date & Time", page, dateTimeFunctions),
  ...functionDocs("Semi-structured", page, semiStructuredFunctions),
  ...functionDocs("Math", page, mathFunctions),
  ...functionDocs("Window", page, windowFunctions),
];

/** A "*" marks a reserved keyword. */
export const KEYWORDS: readonly SqlKeywordEntry[] = keywords(`
  ACCOUNT, ALL*, ALTER*, AND*, ANY*, AS*, ASC, AUTO, BEGIN, BETWEEN*, BY*, CALL, CASE*, CAST*,
  CLUSTER, COLUMN*, COMMENT, COMMIT, CONNECT, CONSTRAINT*, COPY, CREATE*, CROSS*, CURRENT*,
  CURRENT_DATE*, CURRENT_ROLE*, CURRENT_TIME*, CURRENT_TIMESTAMP*, CURRENT_USER*, DATABASE,
  DELETE, DESC, DISTINCT*, DROP, ELSE*, END*, EXCEPT*, EXISTS, EXPLAIN, FALSE*, FETCH*, FILE,
  FOLLOWING, FOR*, FROM*, FULL*, GRANT, GROUP*, GROUPING, HAVING*, ILIKE*, IN*, INCREMENT, INNER*,
  INSERT, INTERSECT*, INTO*, IS*, JOIN*, LATERAL*, LEFT*, LIKE*, LIMIT, LOCALTIME*,
  LOCALTIMESTAMP*, MATCH_RECOGNIZE, MERGE, MINUS*, NATURAL*, NOT*, NULL*, NULLS, OF*, OFFSET, ON*,
  OR*, ORDER*, OUTER*, OVER, PARTITION, PIVOT, PRECEDING, PRIMARY*, QUALIFY*, RECURSIVE,
  REFERENCES*, REGEXP*, REVOKE, RIGHT*, RLIKE*, ROLE, ROLLBACK, ROLLUP, ROW*, ROWS, SAMPLE,
  SCHEMA, SELECT*, SET, SHOW, SOME*, START, STORAGE, TABLE*, TABLESAMPLE, THEN*, TO*, TOP, TRUE*,
  TRY_CAST, UNBOUNDED, UNION*, UNIQUE*, UNPIVOT, UPDATE, USING*, VALUES*, VIEW, WAREHOUSE, WHEN*,
  WHERE*, WITH*, WITHIN
`);

/**
 * Names are upper case and grouped by kind rather than alphabetically: numbers, text, binary,
 * boolean, date and time, semi-structured, then geospatial. Synonyms such as NUMBER, DECIMAL and
 * NUMERIC are separate strings, and none carries a length or precision, so VARCHAR(20) has to be
 * matched by its bare name. DOUBLE PRECISION contains a space, so code that compares single words
 * finds DOUBLE but not the two-word form. None of these names occurs in KEYWORDS, so code that
 * needs both has to read both lists.
 */
export const TYPES: readonly string[] = [
  "NUMBER",
  "DECIMAL",
  "NUMERIC",
  "INT",
  "INTEGER",
  "BIGINT",
  "SMALLINT",
  "TINYINT",
  "BYTEINT",
  "FLOAT",
  "FLOAT4",
  "FLOAT8",
  "DOUBLE",
  "DOUBLE PRECISION",
  "REAL",
  "VARCHAR",
  "CHAR",
  "CHARACTER",
  "STRING",
  "TEXT",
  "BINARY",
  "VARBINARY",
  "BOOLEAN",
  "DATE",
  "DATETIME",
  "TIME",
  "TIMESTAMP",
  "TIMESTAMP_LTZ",
  "TIMESTAMP_NTZ",
  "TIMESTAMP_TZ",
  "VARIANT",
  "OBJECT",
  "ARRAY",
  "GEOGRAPHY",
  "GEOMETRY",
];
