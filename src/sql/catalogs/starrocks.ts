/** The reference catalog of StarRocks. */
import {
  type FunctionEntry,
  functionDocs,
  keywords,
  type SqlFunctionDoc,
  type SqlKeywordEntry,
} from "./format.ts";
import { aggregateFunctions } from "./starrocks/aggregate.ts";
import { arrayFunctions } from "./starrocks/array.ts";
import { bitFunctions } from "./starrocks/bit.ts";
import { bitmapFunctions } from "./starrocks/bitmap.ts";
import { conditionFunctions } from "./starrocks/condition.ts";
import { cryptographicFunctions } from "./starrocks/cryptographic.ts";
import { dateTimeFunctions } from "./starrocks/date-time.ts";
import { hashFunctions } from "./starrocks/hash.ts";
import { jsonFunctions } from "./starrocks/json.ts";
import { likePredicateFunctions } from "./starrocks/like-predicate.ts";
import { mapFunctions } from "./starrocks/map.ts";
import { mathFunctions } from "./starrocks/math.ts";
import { percentileFunctions } from "./starrocks/percentile.ts";
import { spatialFunctions } from "./starrocks/spatial.ts";
import { stringFunctions } from "./starrocks/string.ts";
import { tableFunctions } from "./starrocks/table.ts";
import { utilityFunctions } from "./starrocks/utility.ts";
import { windowFunctions } from "./starrocks/window.ts";

/** StarRocks' records have no category. Their `docPath` begins with the vendor's folder instead. */
const inFolder =
  (folder: string) =>
  ({ name }: FunctionEntry) =>
    `${folder}/${name.toLowerCase()}`;

/**
 * Joins the StarRocks function lists into one array, in the order of the spreads below. Each group
 * goes through functionDocs with undefined in the place of the category and a function that
 * derives a page path from an entry. For inFolder("binary-functions"), FROM_BINARY becomes
 * binary-functions/from_binary. Folder names are used as they are written and only the function
 * name is lowercased, so a folder has to match the vendor's spelling. A new module must be both
 * imported and spread here, or its entries do not reach this array.
 */
export const FUNCTIONDOCS: readonly SqlFunctionDoc[] = [
  ...functionDocs(undefined, inFolder("aggregate-functions"), aggregateFunctions),
  ...functionDocs(undefined, inFolder("array-functions"), arrayFunctions),
  ...functionDocs(undefined, inFolder("binary-functions"), [
    {
      name: "FROM_BINARY",
      signature: "FROM_BINARY(binary[, format]) -> VARCHAR",
      description: "Writes bytes as text in the format hex, encode64 or utf8.",
      example: "SELECT FROM_BINARY(TO_BINARY('6869', 'hex'), 'utf8'); -- hi",
      snippet: "FROM_BINARY($1, '$2')$0",
    },
    {
      name: "TO_BINARY",
      signature: "TO_BINARY(str[, format]) -> VARBINARY",
      description:
        "Reads bytes from a text in the format hex (the default), encode64 or utf8. A text that does not fit gives no bytes.",
      example: "SELECT TO_BINARY('6869', 'hex');",
      snippet: "TO_BINARY($1, '$2')$0",
    },
  ]),
  ...functionDocs(undefined, inFolder("bit-functions"), bitFunctions),
  ...functionDocs(undefined, inFolder("bitmap-functions"), bitmapFunctions),
  ...functionDocs(undefined, inFolder("condition-functions"), conditionFunctions),
  ...functionDocs(undefined, inFolder("crytographic-functions"), cryptographicFunctions),
  ...functionDocs(undefined, inFolder("date-time-functions"), dateTimeFunctions),
  ...functionDocs(undefined, inFolder("dict-functions"), [
    {
      name: "DICT_MAPPING",
      signature: "DICT_MAPPING(table, key, ...[, value_column][, null_if_missing]) -> ANY",
      description:
        "Returns a key's value in a primary key table, by default the auto-increment column. A missing key fails by default.",
      example: "SELECT DICT_MAPPING('customer_ids', customer_name) FROM orders;",
      snippet: "DICT_MAPPING('$1', $2)$0",
    },
    {
      name: "DICTIONARY_GET",
      signature: "DICTIONARY_GET(dictionary, key, ...[, null_if_missing]) -> STRUCT",
      description:
        "Looks up a key in a dictionary object and returns its value columns as a struct. A missing key fails by default.",
      example: "SELECT DICTIONARY_GET('regions', region) FROM orders;",
      snippet: "DICTIONARY_GET('$1', $2)$0",
    },
  ]),
  ...functionDocs(undefined, inFolder("hash-functions"), hashFunctions),
  ...functionDocs(undefined, inFolder("json-functions"), jsonFunctions),
  ...functionDocs(undefined, inFolder("map-functions"), mapFunctions),
  ...functionDocs(undefined, inFolder("math-functions"), mathFunctions),
  ...functionDocs(undefined, inFolder("like-predicate-functions"), likePredicateFunctions),
  ...functionDocs(undefined, inFolder("percentile-functions"), percentileFunctions),
  ...functionDocs(undefined, inFolder("scalar-functions"), [
    {
      name: "HLL_CARDINALITY",
      signature: "HLL_CARDINALITY(hll) -> BIGINT",
      description: "Estimates the number of distinct values in one HLL sketch.",
      example: "SELECT HLL_CARDINALITY(HLL_HASH('a')); -- 1",
      snippet: "HLL_CARDINALITY($1)$0",
    },
    {
      name: "HLL_EMPTY",
      signature: "HLL_EMPTY() -> HLL",
      description: "Returns an HLL sketch without values, to fill gaps when loading.",
      example: "SELECT HLL_CARDINALITY(HLL_EMPTY()); -- 0",
      snippet: "HLL_EMPTY()$0",
    },
    {
      name: "HLL_HASH",
      signature: "HLL_HASH(expr) -> HLL",
      description: "Returns an HLL sketch that holds one value.",
      example: "SELECT HLL_UNION_AGG(HLL_HASH(region)) FROM orders;",
      snippet: "HLL_HASH($1)$0",
    },
  ]),
  ...functionDocs(undefined, inFolder("spatial-functions"), spatialFunctions),
  ...functionDocs(undefined, inFolder("string-functions"), stringFunctions),
  ...functionDocs(undefined, inFolder("struct-functions"), [
    {
      name: "NAMED_STRUCT",
      signature: "NAMED_STRUCT(name, value, ...) -> STRUCT",
      description: "Builds a struct from alternating field names and values.",
      example: "SELECT NAMED_STRUCT('a', 1, 'b', 2); -- {\"a\":1,\"b\":2}",
      snippet: "NAMED_STRUCT('$1', $2)$0",
    },
    {
      name: "ROW",
      signature: "ROW(value, ...) -> STRUCT",
      description: "Builds a struct from values, naming its fields col1, col2 and so on.",
      example: 'SELECT ROW(1, 2); -- {"col1":1,"col2":2}',
      snippet: "ROW($1)$0",
    },
  ]),
  ...functionDocs(undefined, inFolder("table-functions"), tableFunctions),
  ...functionDocs(undefined, inFolder("utility-functions"), utilityFunctions),
  ...functionDocs(undefined, inFolder("variant-functions"), [
    {
      name: "VARIANT_QUERY",
      signature: "VARIANT_QUERY(variant, path) -> VARIANT",
      description: "Returns what lies at a path of a VARIANT, or NULL when there is nothing.",
      example: "SELECT VARIANT_QUERY(payload, '$.user') FROM events;",
      snippet: "VARIANT_QUERY($1, '$2')$0",
    },
    {
      name: "VARIANT_TYPEOF",
      signature: "VARIANT_TYPEOF(variant) -> VARCHAR",
      description: "Names the type of the value that a VARIANT holds.",
      example: "SELECT VARIANT_TYPEOF(payload) FROM events;",
      snippet: "VARIANT_TYPEOF($1)$0",
    },
    {
      name: "GET_VARIANT",
      signature: "GET_VARIANT_{INT | DOUBLE | STRING | BOOL}(variant, path) -> ANY",
      description:
        "Returns the value at a path of a VARIANT as the type that ends the function's name, or NULL when it is no such value.",
      example: "SELECT GET_VARIANT_STRING(payload, '$.user.name') FROM events;",
      snippet: "GET_VARIANT_${1|INT,DOUBLE,STRING,BOOL|}($2, '$3')$0",
    },
  ]),
  ...functionDocs(undefined, () => "Window_function", windowFunctions),
];

/** A "*" marks a reserved keyword. */
export const KEYWORDS: readonly SqlKeywordEntry[] = keywords(`
  ADD*, ALL*, ALTER*, ANALYZE*, AND*, ARRAY*, AS*, ASC*, BETWEEN*, BIGINT*, BITMAP*, BOTH*, BY*,
  CASE*, CHAR*, CHARACTER*, CHECK*, COLLATE*, COLUMN*, COMPACTION*, CONVERT*, CREATE*, CROSS*,
  CUBE*, CURRENT_DATE*, CURRENT_TIME*, CURRENT_TIMESTAMP*, CURRENT_USER*, CURRENT_ROLE*,
  DATABASE*, DATABASES*, DECIMAL*, DECIMALV2*, DECIMAL32*, DECIMAL64*, DECIMAL128*, DEFAULT*,
  DEFERRED*, DELETE*, DENSE_RANK*, DESC*, DESCRIBE*, DISTINCT*, DOUBLE*, DROP*, DUAL*, ELSE*,
  EXCEPT*, EXCLUDE*, EXISTS*, EXPLAIN*, FALSE*, FIRST_VALUE*, FLOAT*, FOR*, FORCE*, FROM*, FULL*,
  FUNCTION*, GRANT*, GROUP*, GROUP BY*, GROUPS*, GROUPING*, GROUPING_ID*, HAVING*, HLL*, HOST*,
  IF*, IGNORE*, IMMEDIATE*, IN*, INDEX*, INFILE*, INNER*, INNER JOIN*, INSERT*, INT*, INTEGER*,
  INTERSECT*, INTO*, IS*, JOIN*, JSON*, KEY*, KEYS*, KILL*, LAG*, LARGEINT*, LAST_VALUE*,
  LATERAL*, LEAD*, LEFT*, LEFT JOIN*, LIKE*, LIMIT*, LOAD*, LOCALTIME*, LOCALTIMESTAMP*,
  MAXVALUE*, MINUS*, MOD*, NOT*, NTILE*, NULL*, ON*, OR*, ORDER*, ORDER BY*, OUTER*, OUTFILE*,
  OVER*, PARTITION*, PERCENTILE*, PRIMARY*, PROCEDURE*, QUALIFY*, RANGE*, RANK*, READ*, REGEXP*,
  RELEASE*, RENAME*, REPLACE*, REVOKE*, RIGHT*, RIGHT JOIN*, RLIKE*, ROW*, ROWS*, ROW_NUMBER*,
  SCHEMA*, SCHEMAS*, SELECT*, SET*, SET_VAR*, SHOW*, SMALLINT*, SYSTEM*, TABLE*, TERMINATED*,
  TEXT*, THEN*, TINYINT*, TO*, TRUE*, UNION*, UNIQUE*, UNSIGNED*, UPDATE*, USE*, USING*, VALUES*,
  VARCHAR*, WHEN*, WHERE*, WITH*
`);

/**
 * Lists bare type names, without lengths, precisions or element types, so DECIMAL stands for every
 * DECIMAL(p, s) and ARRAY for an array of whatever elements. The list is kept apart from KEYWORDS
 * and neither is derived from the other. INT and VARCHAR occur in both, DATE and STRING only here,
 * and INTEGER and TEXT only among the keywords. No "*" belongs here, because these strings do not
 * pass through keywords(), and a star would become part of the name. ANY and NUMERIC, which appear
 * as results in function signatures, are not in the list.
 */
export const TYPES: readonly string[] = [
  "BOOLEAN",
  "TINYINT",
  "SMALLINT",
  "INT",
  "BIGINT",
  "LARGEINT",
  "FLOAT",
  "DOUBLE",
  "DECIMAL",
  "DATE",
  "DATETIME",
  "CHAR",
  "VARCHAR",
  "STRING",
  "BINARY",
  "ARRAY",
  "MAP",
  "STRUCT",
  "JSON",
  "VARIANT",
  "BITMAP",
  "HLL",
];
