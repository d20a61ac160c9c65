/** The reference catalog of Trino. */
import {
  type FunctionEntry,
  functionDocs,
  keywords,
  type SqlFunctionDoc,
  type SqlKeywordEntry,
} from "./format.ts";
import { aggregateFunctions } from "./trino/aggregate.ts";
import { arrayFunctions } from "./trino/array.ts";
import { conditionalFunctions } from "./trino/conditional.ts";
import { dateTimeFunctions } from "./trino/date-time.ts";
import { jsonFunctions } from "./trino/json.ts";
import { mapFunctions } from "./trino/map.ts";
import { mathFunctions } from "./trino/math.ts";
import { stringFunctions } from "./trino/string.ts";
import { windowFunctions } from "./trino/window.ts";

/**
 * Takes the page first and returns a function that turns an entry into its documentation path, so
 * one call serves a whole group. Only the entry's name is read, in lower case because fragments in
 * a URL are case-sensitive: onPage("array") makes functions/array#array_join of ARRAY_JOIN. A
 * docPath set on an entry has no influence here, and a changed name changes the anchor too.
 */
const onPage =
  (page: string) =>
  ({ name }: FunctionEntry) =>
    `functions/${page}#${name.toLowerCase()}`;

/**
 * Joins the nine groups into one flat list, in the order written here. Each call hands
 * functionDocs a heading, a path builder and the group's entries. The heading and the page are
 * separate values and need not agree: "Date and Time" goes with the page "datetime". A name can
 * belong to more than one group: CARDINALITY is in both the array and the map entries, with the
 * paths functions/array#cardinality and functions/map#cardinality, so a lookup by name alone can't
 * tell them apart.
 */
export const FUNCTIONDOCS: readonly SqlFunctionDoc[] = [
  ...functionDocs("Aggregate", onPage("aggregate"), aggregateFunctions),
  ...functionDocs("Array", onPage("array"), arrayFunctions),
  ...functionDocs("Conditional", onPage("conditional"), conditionalFunctions),
  ...functionDocs("Date and Time", onPage("datetime"), dateTimeFunctions),
  ...functionDocs("JSON", onPage("json"), jsonFunctions),
  ...functionDocs("Map", onPage("map"), mapFunctions),
  ...functionDocs("Math", onPage("math"), mathFunctions),
  ...functionDocs("String", onPage("string"), stringFunctions),
  ...functionDocs("Window", onPage("window"), windowFunctions),
];

/** A "*" marks a reserved keyword. */
export const KEYWORDS: readonly SqlKeywordEntry[] = keywords(`
  ALTER*, AND*, AS*, AUTO*, BETWEEN*, BY*, CASE*, CAST*, CONSTRAINT*, CREATE*, CROSS*, CUBE*,
  CURRENT_CATALOG*, CURRENT_DATE*, CURRENT_PATH*, CURRENT_ROLE*, CURRENT_SCHEMA*, CURRENT_TIME*,
  CURRENT_TIMESTAMP*, CURRENT_USER*, DEALLOCATE*, DELETE*, DESCRIBE*, DISTINCT*, DROP*, ELSE*,
  END*, ESCAPE*, EXCEPT*, EXISTS*, EXTRACT*, FALSE*, FOR*, FROM*, FULL*, GROUP*, GROUPING*,
  HAVING*, IN*, INNER*, INSERT*, INTERSECT*, INTO*, IS*, JOIN*, JSON_ARRAY*, JSON_EXISTS*,
  JSON_OBJECT*, JSON_QUERY*, JSON_TABLE*, JSON_VALUE*, LEFT*, LIKE*, LISTAGG*, LOCALTIME*,
  LOCALTIMESTAMP*, NATURAL*, NORMALIZE*, NOT*, NULL*, ON*, OR*, ORDER*, OUTER*, PREPARE*,
  RECURSIVE*, RIGHT*, ROLLUP*, SELECT*, SKIP*, TABLE*, THEN*, TRIM*, TRUE*, UESCAPE*, UNION*,
  UNNEST*, USING*, VALUES*, WHEN*, WHERE*, WITH*
`);

/**
 * Gives the bare names of the types, without length, precision or element type, so VARCHAR stands
 * for VARCHAR(10) as well and ARRAY for an array of anything. INT and INTEGER are two spellings of
 * one type and both are listed, so that either is known. Unlike the keywords above, these are
 * plain strings, and a "*" here would become part of the name.
 */
export const TYPES: readonly string[] = [
  "BOOLEAN",
  "TINYINT",
  "SMALLINT",
  "INTEGER",
  "INT",
  "BIGINT",
  "REAL",
  "DOUBLE",
  "NUMBER",
  "DECIMAL",
  "VARCHAR",
  "CHAR",
  "VARBINARY",
  "JSON",
  "DATE",
  "TIME",
  "TIMESTAMP",
  "INTERVAL",
  "ARRAY",
  "MAP",
  "ROW",
  "IPADDRESS",
  "UUID",
  "HYPERLOGLOG",
  "P4HYPERLOGLOG",
  "SETDIGEST",
  "QDIGEST",
  "TDIGEST",
];
