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

/** The records have no category: the folder of the page, spelled as the vendor does, is the family. */
const inFolder =
  (folder: string) =>
  ({ name }: FunctionEntry) =>
    `${folder}/${name.toLowerCase()}`;

export const FUNCTIONDOCS: readonly SqlFunctionDoc[] = [
  ...functionDocs(undefined, inFolder("aggregate-functions"), aggregateFunctions),
  ...functionDocs(undefined, inFolder("array-functions"), arrayFunctions),
  ...functionDocs(undefined, inFolder("binary-functions"), [
    {
      name: "FROM_BINARY",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
    {
      name: "TO_BINARY",
      signature: "",
      description: "",
      example: "",
      snippet: "",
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
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
    {
      name: "DICTIONARY_GET",
      signature: "",
      description: "",
      example: "",
      snippet: "",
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
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
    {
      name: "HLL_EMPTY",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
    {
      name: "HLL_HASH",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
  ]),
  ...functionDocs(undefined, inFolder("spatial-functions"), spatialFunctions),
  ...functionDocs(undefined, inFolder("string-functions"), stringFunctions),
  ...functionDocs(undefined, inFolder("struct-functions"), [
    {
      name: "NAMED_STRUCT",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
    {
      name: "ROW",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
  ]),
  ...functionDocs(undefined, inFolder("table-functions"), tableFunctions),
  ...functionDocs(undefined, inFolder("utility-functions"), utilityFunctions),
  ...functionDocs(undefined, inFolder("variant-functions"), [
    {
      name: "VARIANT_QUERY",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
    {
      name: "VARIANT_TYPEOF",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
    {
      name: "GET_VARIANT",
      signature: "",
      description: "",
      example: "",
      snippet: "",
    },
  ]),
  ...functionDocs(undefined, () => "Window_function", windowFunctions),
];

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
