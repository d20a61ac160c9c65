/** The reference catalog of Microsoft SQL Server (Transact-SQL). */
import {
  type FunctionEntry,
  functionDocs,
  keywords,
  type SqlFunctionDoc,
  type SqlKeywordEntry,
} from "./format.ts";
import { aggregateFunctions } from "./mssql/aggregate.ts";
import { conversionFunctions } from "./mssql/conversion.ts";
import { dateTimeFunctions } from "./mssql/date-time.ts";
import { mathematicalFunctions } from "./mssql/mathematical.ts";
import { stringFunctions } from "./mssql/string.ts";
import { systemFunctions } from "./mssql/system.ts";

/**
 * Derives a documentation path from the function's name: DATEDIFF_BIG gives
 * "t-sql/functions/datediff-big-transact-sql". `replace` with a string removes only the first
 * "@@", which is enough for a prefix, while underscores can occur several times and need
 * `replaceAll`. `functionDocs` calls this only for an entry without its own `docPath`, since `??`
 * skips the right side otherwise. A function that shares a page with another must therefore set
 * the path itself, as CAST and CONVERT do.
 */
const page = ({ name }: FunctionEntry) =>
  `t-sql/functions/${name.toLowerCase().replace("@@", "").replaceAll("_", "-")}-transact-sql`;

/**
 * Built once, when the module loads. The records keep the order of the calls and, within a
 * category, the order of the handwritten list, so moving an entry also moves it here. The category
 * text is copied into each record and has no part in the path that `page` makes. A new list has to
 * be imported and spread here to appear in the catalog.
 */
export const FUNCTIONDOCS: readonly SqlFunctionDoc[] = [
  ...functionDocs("Aggregate", page, aggregateFunctions),
  ...functionDocs("Conversion", page, conversionFunctions),
  ...functionDocs("Date & Time", page, dateTimeFunctions),
  ...functionDocs("Mathematical", page, mathematicalFunctions),
  ...functionDocs("String", page, stringFunctions),
  ...functionDocs("System", page, systemFunctions),
];

/** A "*" marks a reserved keyword. */
export const KEYWORDS: readonly SqlKeywordEntry[] = keywords(`
  ADD, ALL*, ALTER, AND*, ANY*, AS*, ASC*, AUTHORIZATION, BACKUP, BEGIN*, BETWEEN*, BREAK*,
  BROWSE, BULK, BY*, CASCADE, CASE*, CHECK*, CHECKPOINT, CLOSE, CLUSTERED, COALESCE, COLLATE,
  COLUMN*, COMMIT, COMPUTE, CONSTRAINT*, CONTAINS, CONTAINSTABLE, CONTINUE*, CONVERT, CREATE*,
  CROSS*, CURRENT*, CURRENT_DATE*, CURRENT_TIME*, CURRENT_TIMESTAMP*, CURRENT_USER*, CURSOR,
  DATABASE, DBCC, DEALLOCATE, DECLARE, DEFAULT*, DELETE*, DENY, DESC*, DISK, DISTINCT*,
  DISTRIBUTED, DOUBLE, DROP*, DUMP, ELSE*, END*, ERRLVL, ESCAPE, EXCEPT*, EXEC, EXECUTE, EXISTS*,
  EXIT, EXTERNAL, FETCH*, FILE, FILLFACTOR, FOR*, FOREIGN*, FREETEXT, FREETEXTTABLE, FROM*, FULL*,
  FUNCTION, GOTO, GRANT*, GROUP*, HAVING*, HOLDLOCK, IDENTITY, IDENTITYCOL, IDENTITY_INSERT, IF*,
  IN*, INDEX, INNER*, INSERT*, INTERSECT*, INTO*, IS*, JOIN*, KEY, KILL, LEFT*, LIKE*, LINENO,
  LOAD, MERGE, NATIONAL, NOCHECK, NONCLUSTERED, NOT*, NULL*, NULLIF, OF*, OFF, OFFSETS, ON*, OPEN,
  OPENDATASOURCE, OPENQUERY, OPENROWSET, OPENXML, OPTION*, OR*, ORDER*, OUTER*, OVER, PERCENT,
  PIVOT, PLAN, PRECISION, PRIMARY*, PRINT, PROC, PROCEDURE*, PUBLIC, RAISERROR, READ, READTEXT,
  RECONFIGURE, REFERENCES*, REPLICATION, RESTORE, RESTRICT, RETURN, REVERT, REVOKE*, RIGHT*,
  ROLLBACK, ROWCOUNT, ROWGUIDCOL, RULE, SAVE, SCHEMA, SECURITYAUDIT, SELECT*,
  SEMANTICKEYPHRASETABLE, SEMANTICSIMILARITYDETAILSTABLE, SEMANTICSIMILARITYTABLE, SESSION_USER*,
  SET*, SETUSER, SHUTDOWN, SOME*, STATISTICS, SYSTEM_USER*, TABLE*, TABLESAMPLE, TEXTSIZE, THEN*,
  TO*, TOP, TRAN, TRANSACTION, TRIGGER, TRUNCATE, TRY_CONVERT, TSEQUAL, UNION*, UNIQUE*, UNPIVOT,
  UPDATE*, UPDATETEXT, USE, USER*, VALUES*, VARYING, VIEW, WAITFOR, WHEN*, WHERE*, WHILE*, WITH*,
  WITHIN, WRITETEXT
`);

/**
 * Bare type names, without a length or precision: VARCHAR, not VARCHAR(50). They are grouped by
 * kind rather than by alphabet, with the integers running from the widest to the narrowest. Some
 * names occur elsewhere in the catalog too: CURSOR and TABLE are also in `KEYWORDS`, and CHAR and
 * NCHAR are also string functions, so code that merges the lists must expect duplicates.
 * `readonly` is checked by the compiler alone; the array is not frozen at run time.
 */
export const TYPES: readonly string[] = [
  "BIGINT",
  "INT",
  "SMALLINT",
  "TINYINT",
  "BIT",
  "DECIMAL",
  "NUMERIC",
  "MONEY",
  "SMALLMONEY",
  "FLOAT",
  "REAL",
  "DATE",
  "DATETIME",
  "DATETIME2",
  "DATETIMEOFFSET",
  "SMALLDATETIME",
  "TIME",
  "CHAR",
  "VARCHAR",
  "TEXT",
  "NCHAR",
  "NVARCHAR",
  "NTEXT",
  "BINARY",
  "VARBINARY",
  "IMAGE",
  "CURSOR",
  "ROWVERSION",
  "HIERARCHYID",
  "UNIQUEIDENTIFIER",
  "SQL_VARIANT",
  "XML",
  "SPATIAL GEOMETRY TYPES",
  "SPATIAL GEOGRAPHY TYPES",
  "TABLE",
];
