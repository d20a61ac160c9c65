/** The reference catalog of Google BigQuery. */
import { aggregateFunctions } from "./bigquery/aggregate.ts";
import { approximateAggregateFunctions } from "./bigquery/approximate-aggregate.ts";
import { arrayFunctions } from "./bigquery/array.ts";
import { conditionalFunctions } from "./bigquery/conditional.ts";
import { conversionFunctions } from "./bigquery/conversion.ts";
import { dateFunctions } from "./bigquery/date.ts";
import { datetimeFunctions } from "./bigquery/datetime.ts";
import { encryptionFunctions } from "./bigquery/encryption.ts";
import { geographyFunctions } from "./bigquery/geography.ts";
import { hashFunctions } from "./bigquery/hash.ts";
import { hyperloglogFunctions } from "./bigquery/hyperloglog.ts";
import { intervalFunctions } from "./bigquery/interval.ts";
import { jsonFunctions } from "./bigquery/json.ts";
import { mathematicalFunctions } from "./bigquery/mathematical.ts";
import { navigationFunctions } from "./bigquery/navigation.ts";
import { netFunctions } from "./bigquery/net.ts";
import { numberingFunctions } from "./bigquery/numbering.ts";
import { rangeFunctions } from "./bigquery/range.ts";
import { statisticalAggregateFunctions } from "./bigquery/statistical-aggregate.ts";
import { stringFunctions } from "./bigquery/string.ts";
import { timeSeriesFunctions } from "./bigquery/time-series.ts";
import { timeFunctions } from "./bigquery/time.ts";
import { timestampFunctions } from "./bigquery/timestamp.ts";
import {
  type FunctionEntry,
  functionDocs,
  keywords,
  type SqlFunctionDoc,
  type SqlKeywordEntry,
} from "./format.ts";

/** In BigQuery's documentation, a function's anchor is its name in lower case, without the dot. */
const onPage =
  (page: string) =>
  ({ name }: FunctionEntry) =>
    `${page}#${name.toLowerCase().replace(".", "")}`;

/**
 * Each call turns one group of entries into docs, with the group's title and a function that
 * derives each link from the entry's name. `BIT_COUNT` leads to `bit_functions#bit_count`, and a
 * dotted name such as `HLL_COUNT.MERGE` would lead to `hll_functions#hll_countmerge`, so renaming
 * an entry also changes its link. The page names go into the link as written: some use hyphens and
 * others underscores, and they must not be unified. In a snippet, `$1`, `$2` and so on are the
 * stops for the arguments and `$0` is where the cursor ends; quotes around a stop, as in
 * `EXTERNAL_QUERY`, are inserted with it.
 */
export const FUNCTIONDOCS: readonly SqlFunctionDoc[] = [
  ...functionDocs("Aggregate", onPage("aggregate_functions"), aggregateFunctions),
  ...functionDocs(
    "Approximate Aggregate",
    onPage("approximate_aggregate_functions"),
    approximateAggregateFunctions,
  ),
  ...functionDocs("Array", onPage("array_functions"), arrayFunctions),
  ...functionDocs("Bit", onPage("bit_functions"), [
    {
      name: "BIT_COUNT",
      signature: "BIT_COUNT(x) -> INT64",
      description: "Counts the bits that are set in the value.",
      example: "SELECT BIT_COUNT(7); -- 3",
      snippet: "BIT_COUNT($1)$0",
    },
  ]),
  ...functionDocs("Conditional", onPage("conditional_expressions"), conditionalFunctions),
  ...functionDocs("Conversion", onPage("conversion_functions"), conversionFunctions),
  ...functionDocs("Date", onPage("date_functions"), dateFunctions),
  ...functionDocs("Datetime", onPage("datetime_functions"), datetimeFunctions),
  ...functionDocs("Debugging", onPage("debugging_functions"), [
    {
      name: "ERROR",
      signature: "ERROR(error_message) -> error_type",
      description: "Ends the query with an error that carries the given message.",
      example: "SELECT IF(total >= 0, total, ERROR('negative total')) FROM orders",
      snippet: "ERROR($1)$0",
    },
  ]),
  ...functionDocs("Encryption", onPage("aead_encryption_functions"), encryptionFunctions),
  ...functionDocs("Geography", onPage("geography_functions"), geographyFunctions),
  ...functionDocs("Hash", onPage("hash_functions"), hashFunctions),
  ...functionDocs("HyperLogLog++", onPage("hll_functions"), hyperloglogFunctions),
  ...functionDocs("Interval", onPage("interval_functions"), intervalFunctions),
  ...functionDocs("JSON", onPage("json_functions"), jsonFunctions),
  ...functionDocs("Mathematical", onPage("mathematical_functions"), mathematicalFunctions),
  ...functionDocs("Navigation", onPage("navigation_functions"), navigationFunctions),
  ...functionDocs("Net", onPage("net_functions"), netFunctions),
  ...functionDocs("Numbering", onPage("numbering_functions"), numberingFunctions),
  ...functionDocs("Range", onPage("range-functions"), rangeFunctions),
  ...functionDocs("Search", onPage("search_functions"), [
    {
      name: "SEARCH",
      signature:
        "SEARCH(data_to_search, search_query[, json_scope => scope][, analyzer => name][, analyzer_options => json]) -> BOOL",
      description:
        "Tells whether a column or row holds all words of a search query, using a search index where there is one.",
      example: "SELECT SEARCH('Payment failed twice', 'failed'); -- true",
      snippet: "SEARCH($1, $2)$0",
    },
    {
      name: "VECTOR_SEARCH",
      signature:
        "VECTOR_SEARCH(TABLE base_table, column_to_search, TABLE query_table[, query_column_to_search => column][, top_k => count][, distance_type => type][, options => json]) -> TABLE",
      description:
        "Finds for each row of the query table the rows of the base table with the nearest embeddings and returns them with their distance.",
      example:
        "SELECT * FROM VECTOR_SEARCH(TABLE shop.products, 'embedding', TABLE shop.queries, top_k => 5)",
      snippet: "VECTOR_SEARCH(TABLE $1, '$2', TABLE $3, top_k => $4)$0",
    },
  ]),
  ...functionDocs("Security", onPage("security_functions"), [
    {
      name: "SESSION_USER",
      signature: "SESSION_USER() -> STRING",
      description: "Returns the email address or principal of whoever runs the query.",
      example: "SELECT SESSION_USER()",
      snippet: "SESSION_USER()$0",
    },
  ]),
  ...functionDocs(
    "Statistical Aggregate",
    onPage("statistical_aggregate_functions"),
    statisticalAggregateFunctions,
  ),
  ...functionDocs("String", onPage("string_functions"), stringFunctions),
  ...functionDocs("Table", onPage("federated_query_functions"), [
    {
      name: "EXTERNAL_QUERY",
      signature: "EXTERNAL_QUERY(connection_id, external_database_query[, options]) -> TABLE",
      description:
        "Runs a query in an external database, in that database's own dialect, and returns its rows.",
      example: "SELECT * FROM EXTERNAL_QUERY('us.shop', 'SELECT id FROM customers')",
      snippet: "EXTERNAL_QUERY('$1', '$2')$0",
    },
  ]),
  ...functionDocs("Time", onPage("time_functions"), timeFunctions),
  ...functionDocs("Time Series", onPage("time-series-functions"), timeSeriesFunctions),
  ...functionDocs("Timestamp", onPage("timestamp_functions"), timestampFunctions),
  ...functionDocs("Utility", onPage("utility-functions"), [
    {
      name: "GENERATE_UUID",
      signature: "GENERATE_UUID() -> STRING",
      description: "Returns a new random UUID as a text of 36 characters.",
      example: "SELECT GENERATE_UUID()",
      snippet: "GENERATE_UUID()$0",
    },
    {
      name: "TYPEOF",
      signature: "TYPEOF(expression) -> STRING",
      description: "Returns the name of the data type of an expression.",
      example: "SELECT TYPEOF(1.5); -- FLOAT64",
      snippet: "TYPEOF($1)$0",
    },
  ]),
];

/** A "*" marks a reserved keyword. */
export const KEYWORDS: readonly SqlKeywordEntry[] = keywords(`
  ALL*, AND*, ANY*, ARRAY*, AS*, ASC*, ASSERT_ROWS_MODIFIED*, AT*, BETWEEN*, BY*, CASE*, CAST*,
  COLLATE*, CONTAINS*, CREATE*, CROSS*, CUBE*, CURRENT*, DEFAULT*, DEFINE*, DESC*, DISTINCT*,
  ELSE*, END*, ENUM*, ESCAPE*, EXCEPT*, EXCLUDE*, EXISTS*, EXTRACT*, FALSE*, FETCH*, FOLLOWING*,
  FOR*, FROM*, FULL*, GROUP*, GROUPING*, GROUPS*, HASH*, HAVING*, IF*, IGNORE*, IN*, INNER*,
  INTERSECT*, INTERVAL*, INTO*, IS*, JOIN*, LATERAL*, LEFT*, LIKE*, LIMIT*, LOOKUP*, MERGE*,
  NATURAL*, NEW*, NO*, NOT*, NULL*, NULLS*, OF*, ON*, OR*, ORDER*, OUTER*, OVER*, PARTITION*,
  PRECEDING*, PROTO*, RANGE*, RECURSIVE*, RESPECT*, RIGHT*, ROLLUP*, ROWS*, SELECT*, SET*, SOME*,
  STRUCT*, TABLESAMPLE*, THEN*, TO*, TREAT*, TRUE*, UNBOUNDED*, UNION*, UNNEST*, USING*, WHEN*,
  WHERE*, WINDOW*, WITH*, WITHIN*, DELETE*, INSERT*, UPDATE*, TABLE*, SCHEMA*, DATABASE*, VIEW*,
  INDEX*, FUNCTION*, PROCEDURE*, DECLARE*, BEGIN*, COMMIT*, ROLLBACK*, GRANT*, REVOKE*
`);

/**
 * Plain names in upper case, without parameters: `ARRAY` stands for every `ARRAY<T>`. Aliases that
 * BigQuery also accepts, such as `INT` or `DECIMAL`, are not listed, so a lookup of a type by its
 * alias finds nothing here. `ARRAY`, `STRUCT`, `RANGE` and `INTERVAL` are also in the list of
 * keywords, so code that joins the two lists gets these four twice. The entries do not pass
 * through `keywords`, so a "*" added here would remain part of the name.
 */
export const TYPES: readonly string[] = [
  "BOOL",
  "INT64",
  "FLOAT64",
  "NUMERIC",
  "BIGNUMERIC",
  "STRING",
  "BYTES",
  "DATE",
  "DATETIME",
  "TIME",
  "TIMESTAMP",
  "GEOGRAPHY",
  "JSON",
  "ARRAY",
  "STRUCT",
  "RANGE",
  "INTERVAL",
];
