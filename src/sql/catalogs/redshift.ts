/** The reference catalog of Amazon Redshift. */
import {
  type FunctionEntry,
  functionDocs,
  keywords,
  type SqlFunctionDoc,
  type SqlKeywordEntry,
} from "./format.ts";
import { aggregateFunctions } from "./redshift/aggregate.ts";
import { conditionalFunctions } from "./redshift/conditional.ts";
import { conversionFunctions } from "./redshift/conversion.ts";
import { datetimeFunctions } from "./redshift/datetime.ts";
import { jsonFunctions } from "./redshift/json.ts";
import { mathFunctions } from "./redshift/math.ts";
import { stringFunctions } from "./redshift/string.ts";
import { windowFunctions } from "./redshift/window.ts";

/**
 * Assembles the Redshift catalog from eight lists of function entries, a keyword text and a list
 * of type names, all built once when the module loads. The function lists pass through
 * functionDocs, which receives a category label, this page function and the entries. The page
 * function reads only the name of an entry and puts r_ before it, so a name SUM gives r_SUM.
 * Letter case and underscores are kept as they are, which means that renaming an entry also
 * changes its page.
 */
const page = ({ name }: FunctionEntry) => `r_${name}`;

/**
 * Spreading the results joins the eight groups into one flat array, in the order of the calls. The
 * label is given here and not in the imported lists, so an entry gets its category from the call
 * that its list is passed to. A new group needs an import and a line here; without the line its
 * functions stay out of the catalog. The page function is handed over uncalled, so that
 * functionDocs can apply it to an entry.
 */
export const FUNCTIONDOCS: readonly SqlFunctionDoc[] = [
  ...functionDocs("Aggregate", page, aggregateFunctions),
  ...functionDocs("Conditional", page, conditionalFunctions),
  ...functionDocs("Conversion", page, conversionFunctions),
  ...functionDocs("DateTime", page, datetimeFunctions),
  ...functionDocs("JSON", page, jsonFunctions),
  ...functionDocs("Math", page, mathFunctions),
  ...functionDocs("String", page, stringFunctions),
  ...functionDocs("Window", page, windowFunctions),
];

/** A "*" marks a reserved keyword. */
export const KEYWORDS: readonly SqlKeywordEntry[] = keywords(`
  ABORT, ACCEPTANYDATE, ACCEPTINVCHARS, ACCESS_KEY_ID, ACTION, ADD, AES128*, AES256*, ALL*,
  ALLOWOVERWRITE*, ALTER, ANALYSE*, ANALYZE*, AND*, ANY*, APPEND, APPROXIMATE, ARRAY*, AS*, ASC*,
  ATTACH, AUTHORIZATION*, AUTO, AVRO, AZ64*, BACKUP*, BEGIN, BETWEEN*, BINARY*, BLANKSASNULL*,
  BOTH*, BY, BYTEDICT*, BZIP2*, CALL, CANCEL, CASCADE, CASE*, CAST*, CATALOG_ROLE, CHECK*, CLOSE,
  COLLATE*, COLUMN*, COMMENT, COMMIT, COMPRESSION, COMPROWS, COMPUPDATE, CONNECT, CONSTRAINT*,
  COPY, CREATE*, CREDENTIALS*, CROSS*, CSV, CURRENT_DATE*, CURRENT_NAMESPACE, CURRENT_TIME*,
  CURRENT_TIMESTAMP*, CURRENT_USER*, CURRENT_USER_ID*, CURSOR, DATABASE, DATASHARE, DATEFORMAT,
  DEALLOCATE, DECLARE, DEFAULT*, DEFERRABLE*, DEFLATE*, DEFRAG*, DELETE, DELIMITER, DELTA*,
  DELTA32K*, DESC*, DETACH, DISABLE*, DISTINCT*, DISTSTYLE, DISTKEY, DO*, DROP, ELSE*,
  EMPTYASNULL*, ENABLE*, ENCODE*, ENCODING, ENCRYPT*, ENCRYPTED, ENCRYPTION*, END*, ESCAPE, EVEN,
  EXCEPT*, EXECUTE, EXISTS, EXPLAIN, EXPLICIT*, EXPLICIT_IDS, EXTERNAL, FALSE*, FETCH, FILLRECORD,
  FIRST, FIXEDWIDTH, FOR*, FOREIGN*, FORMAT, FREEZE*, FROM*, FULL*, FUNCTION, GLOBALDICT256*,
  GLOBALDICT64K*, GRANT*, GROUP*, GZIP*, HAVING*, IAM_ROLE, IDENTITY*, IF, IGNORE*,
  IGNOREBLANKLINES, IGNOREHEADER, ILIKE*, IN*, INDEX, INITIALLY*, INNER*, INSERT, INTERLEAVED,
  INTERSECT*, INTERVAL*, INTO*, IS*, ISNULL*, JOIN*, JSON, KEY, LANGUAGE, LAST, LEADING*, LEFT*,
  LIBRARY, LIKE*, LIMIT*, LOCALTIME*, LOCALTIMESTAMP*, LOCK, LUN*, LUNS*, LZO*, LZOP*, MANIFEST,
  MASKING, MASTER_SYMMETRIC_KEY, MATERIALIZED, MAXERROR, MERGE, MINUS*, MODEL, MOSTLY16*,
  MOSTLY32*, MOSTLY8*, NATURAL*, NEW*, NOLOAD, NOT*, NOTNULL*, NULL*, NULLS*, OFF*, OFFLINE*,
  OFFSET*, OID*, OLD*, ON*, ONLINE, ONLY*, OPEN*, OR*, ORC, ORDER*, OUTER*, OVERLAPS*, OWNER,
  PARALLEL*, PARQUET, PARTITION*, PERCENT*, PERMISSIONS*, PIVOT*, PLACING*, POLICY, PREDICATE,
  PREPARE, PRIMARY*, PROCEDURE, PROVIDER, RAW*, READRATIO*, RECOVER*, REFERENCES*, REFRESH,
  REGION, REJECTLOG*, REMOVEQUOTES, RENAME, REPLACE, RESET, RESORT*, RESPECT*, RESTORE*, RESTRICT,
  RETURNING, REVOKE, RIGHT*, RLS, ROLE, ROLLBACK, ROUNDEC, ROWS, RUNLENGTH, SCHEMA,
  SECRET_ACCESS_KEY, SECRET_ARN, SELECT*, SESSION, SESSION_TOKEN, SESSION_USER*, SET, SHAPEFILE,
  SHOW, SIMILAR*, SNAPSHOT*, SOME*, SORTKEY, SSH, START, STATUPDATE, SUPER, SYSDATE*, SYSTEM*,
  TABLE*, TAG*, TDES*, TEMPLATE, TEXT255*, TEXT32K*, THEN*, TIMEFORMAT, TIMESTAMP*, TO*, TOP*,
  TRAILING*, TRANSACTION, TRIMBLANKS, TRUE*, TRUNCATE, TRUNCATECOLUMNS*, UNION*, UNIQUE*, UNLOAD,
  UNNEST*, UNPIVOT*, UPDATE, USE, USER*, USING*, VACUUM, VERBOSE*, VIEW, WALLET*, WHEN*, WHERE*,
  WITH*, WITHOUT*, ZSTD
`);

/**
 * Spellings of the same type stand as separate strings, because nothing here links an alias to its
 * type: INTEGER, INT and INT4 are three items, and so are DECIMAL and NUMERIC two. Names of
 * several words, such as DOUBLE PRECISION or TIMESTAMP WITH TIME ZONE, are one string with single
 * spaces. Lengths and precisions are left out, so VARCHAR stands without a number. Some names,
 * such as SUPER and TIMESTAMP, also occur in KEYWORDS, and the two lists have to be kept up
 * separately.
 */
export const TYPES: readonly string[] = [
  "SMALLINT",
  "INT2",
  "INTEGER",
  "INT",
  "INT4",
  "BIGINT",
  "INT8",
  "DECIMAL",
  "NUMERIC",
  "REAL",
  "FLOAT4",
  "DOUBLE PRECISION",
  "FLOAT8",
  "FLOAT",
  "CHAR",
  "CHARACTER",
  "NCHAR",
  "BPCHAR",
  "VARCHAR",
  "CHARACTER VARYING",
  "NVARCHAR",
  "TEXT",
  "BOOLEAN",
  "BOOL",
  "DATE",
  "TIME",
  "TIME WITHOUT TIME ZONE",
  "TIMETZ",
  "TIME WITH TIME ZONE",
  "TIMESTAMP",
  "TIMESTAMP WITHOUT TIME ZONE",
  "TIMESTAMPTZ",
  "TIMESTAMP WITH TIME ZONE",
  "INTERVAL YEAR TO MONTH",
  "INTERVAL DAY TO SECOND",
  "SUPER",
  "GEOMETRY",
  "GEOGRAPHY",
  "HLLSKETCH",
  "VARBYTE",
  "VARBINARY",
  "BINARY VARYING",
];
