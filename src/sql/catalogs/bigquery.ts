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
import { timeFunctions } from "./bigquery/time.ts";
import { timeSeriesFunctions } from "./bigquery/time-series.ts";
import { timestampFunctions } from "./bigquery/timestamp.ts";
import {
  type FunctionEntry,
  functionDocs,
  keywords,
  type SqlFunctionDoc,
  type SqlKeywordEntry,
} from "./format.ts";

/** An anchor is the name in lower case; of the dotted names only those of NET keep the dot. */
const onPage =
  (page: string) =>
  ({ name }: FunctionEntry) =>
    `${page}#${name.toLowerCase().replace(/(?<!^net)\./, "")}`;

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
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
  ]),
  ...functionDocs("Conditional", onPage("conditional_expressions"), conditionalFunctions),
  ...functionDocs("Conversion", onPage("conversion_functions"), conversionFunctions),
  ...functionDocs("Date", onPage("date_functions"), dateFunctions),
  ...functionDocs("Datetime", onPage("datetime_functions"), datetimeFunctions),
  ...functionDocs("Debugging", onPage("debugging_functions"), [
    {
      name: "ERROR",
      signature: "",
      description: "",
      example: "",
      snippet: "",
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
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
    {
      name: "VECTOR_SEARCH",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
  ]),
  ...functionDocs("Security", onPage("security_functions"), [
    {
      name: "SESSION_USER",
      signature: "",
      description: "",
      example: "",
      snippet: "",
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
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
  ]),
  ...functionDocs("Time", onPage("time_functions"), timeFunctions),
  ...functionDocs("Time Series", onPage("time-series-functions"), timeSeriesFunctions),
  ...functionDocs("Timestamp", onPage("timestamp_functions"), timestampFunctions),
  ...functionDocs("Utility", onPage("utility_functions"), [
    {
      name: "GENERATE_UUID",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
    {
      name: "TYPEOF",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
  ]),
];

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
  "INTERVAL. The parameterised forms that signatures use are not listed",
];
