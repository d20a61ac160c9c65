/**
 * Accepts only one statement, which must only read. What the functions in the statement do is not
 * checked, so the database account of an endpoint should be read-only, too.
 */
import {
  DcpLocalSqlValidationError,
  type DcpSqlParameters,
} from "../../dcp/contract/local-sql-transport.ts";
import type { DcpSqlEngine } from "../../dcp/contract/vocabularies.ts";
import { maskSqlLexically, type SqlMaskResult } from "../../sql/sql-lexical-mask.ts";
import type { GrammarKind, GrammarVerdict } from "./grammars.ts";
import { buildValidationText, NAMED_PARAMETER } from "./validation-text.ts";

/** Resolves with undefined if the grammar did not finish. */
export type AskGrammar = (kind: GrammarKind, text: string) => Promise<GrammarVerdict | undefined>;

type Masked = Extract<SqlMaskResult, { _tag: "Masked" }>["value"];

const WRITE_WORDS = new Set(
  `ALTER BEGIN CALL COMMIT COPY CREATE DELETE DROP EXEC EXECUTE GRANT INSERT INTO MERGE PUT REMOVE
   REVOKE ROLLBACK SET TRUNCATE UNSET UPDATE USE`.split(/\s+/),
);
/** After a table name, the grammar reads these words as an alias, but SQL Server runs them. */
const MSSQL_WRITE_WORDS = new Set(["SHUTDOWN", "RECONFIGURE", "CHECKPOINT", "REVERT"]);
/** Snowflake's operator that runs a second statement on the result of the first. */
const SNOWFLAKE_CHAIN = "->>";
const NESTS_COMMENTS: readonly DcpSqlEngine[] = ["postgres", "redshift", "mssql"];
const HAS_CASTS: readonly DcpSqlEngine[] = ["postgres", "redshift", "snowflake"];

const WORD = /[A-Z_][\w$]*/g;
const NUMBER = /(?<![\w$])(?:0X[\dA-F]*|\d+\.?\d*(?:E[+-]?\d*)?)/g;
const MAX_CHARACTERS = 250_000;
const OPEN_COMMENT = "SQL contains an unterminated block comment.";

export async function validateDcpLocalSqlRequest(
  engine: DcpSqlEngine,
  sql: string,
  parameters: DcpSqlParameters,
  askGrammar: AskGrammar,
): Promise<void> {
  if (sql.length > MAX_CHARACTERS) refuseAsTooCostly(engine);
  // Checked in two ways, since engines differ in how they read comments and strings. A second
  // statement must not be hidden in either way.
  const masked = assertOneReadingStatement(engine, sql, false);
  assertOneReadingStatement(engine, sql, true);
  assertDialect(engine, masked.sql);
  if (/\{\{|\}\}|\$\{/.test(masked.sql)) {
    refuse(
      engine,
      "UnsafeInterpolation",
      "SQL must use named parameters; template or string interpolation is not allowed.",
    );
  }
  assertParameters(engine, masked.sql, parameters);
  const grammar = engine === "trino" ? "trino" : engine === "mssql" ? "generic" : "postgresql";
  if (isNestedTooDeeply(masked.sql, grammar)) {
    refuse(engine, "SyntaxError", `Invalid ${engine} SQL: parentheses are nested too deeply`);
  }
  assertValid(engine, await askGrammar(grammar, buildValidationText(engine, sql, masked)));
}

function assertOneReadingStatement(
  engine: DcpSqlEngine,
  sql: string,
  warehouseSyntax: boolean,
): Masked {
  const masked = mask(engine, sql, warehouseSyntax);
  const end = masked.sql.trimEnd().length - 1;
  const isChained = engine === "snowflake" && masked.sql.includes(SNOWFLAKE_CHAIN);
  if (isChained || masked.statementSeparators.some((offset) => offset !== end)) {
    refuse(
      engine,
      "MultipleStatements",
      "Exactly one read-only SQL statement is allowed; remove additional statements.",
    );
  }
  if (sql.trim() === "")
    refuse(engine, "SyntaxError", "SQL must contain one read-only SELECT statement.");

  const text = masked.sql.toUpperCase();
  const words = text.match(WORD) ?? [];
  if (words[0] !== "SELECT" && words[0] !== "WITH") {
    refuse(
      engine,
      "WriteStatement",
      "Only SELECT statements and SELECT-producing CTEs are allowed.",
    );
  }
  // Some engines need no space after a number, so `1e0into` contains the word INTO.
  const writeWord = [...words, ...(text.replace(NUMBER, " ").match(WORD) ?? [])].find(
    (word) => WRITE_WORDS.has(word) || (engine === "mssql" && MSSQL_WRITE_WORDS.has(word)),
  );
  if (writeWord !== undefined) {
    refuse(
      engine,
      "WriteStatement",
      `SQL token ${writeWord} is not allowed in a read-only local transport query.`,
    );
  }
  return masked;
}

function mask(engine: DcpSqlEngine, sql: string, warehouseSyntax: boolean): Masked {
  const result = maskSqlLexically({ sql, dialect: engine, warehouseSyntax });
  if (result._tag === "UnterminatedSqlSpan") {
    const openQuote = "SQL contains an unterminated quoted value or identifier.";
    refuse(engine, "SyntaxError", result.kind === "BlockComment" ? OPEN_COMMENT : openQuote);
  }
  // The mask ends a comment at the first `*/`. In an engine that nests comments, a comment with
  // another one inside continues after that.
  const hasNestedComment = result.value.spans.some(
    ({ start, end }) => sql.startsWith("/*", start) && sql.slice(start + 2, end).includes("/*"),
  );
  if (hasNestedComment && NESTS_COMMENTS.includes(engine))
    refuse(engine, "SyntaxError", OPEN_COMMENT);
  return result.value;
}

function assertDialect(engine: DcpSqlEngine, maskedSql: string): void {
  const hasForeignTop = engine !== "mssql" && /\bTOP\s*[(\d]/i.test(maskedSql);
  const hasForeignCast = !HAS_CASTS.includes(engine) && /::\s*[A-Za-z_]/.test(maskedSql);
  if (hasForeignTop || hasForeignCast) {
    refuse(
      engine,
      "DialectMismatch",
      `SQL uses syntax that does not match the declared ${engine} engine.`,
    );
  }
}

function assertParameters(
  engine: DcpSqlEngine,
  maskedSql: string,
  parameters: DcpSqlParameters,
): void {
  const used = new Set(maskedSql.matchAll(NAMED_PARAMETER).map(([, name]) => name!));
  const given = new Set(Object.keys(parameters));
  const faults = Object.entries({ missing: used.difference(given), unused: given.difference(used) })
    .filter(([, names]) => names.size > 0)
    .map(([fault, names]) => `${fault} named parameters: ${[...names].toSorted().join(", ")}`);
  if (faults.length > 0) refuse(engine, "InvalidParameters", faults.join("; "));
}

const MAX_OPEN = 50;
/** Each further level can triple the time that the grammars need. */
const MAX_COSTLY_LEVELS = 8;
const BEFORE_CHEAP_SUBQUERY = new Set(["FROM", "JOIN", "AS", "IN", "EXISTS"]);

function isNestedTooDeeply(maskedSql: string, grammar: GrammarKind): boolean {
  const tokens = maskedSql.toUpperCase().match(/[\w$]+|\S/g) ?? [];
  const open: boolean[] = []; // for each open parenthesis, whether it begins a costly subquery
  let inARow = 0;
  for (const [index, token] of tokens.entries()) {
    inARow = token === "(" ? inARow + 1 : 0;
    if (token === ")") open.pop();
    if (token !== "(") continue;
    const [before = "", after] = [tokens[index - 1], tokens[index + 1]];
    open.push((after === "SELECT" || after === "WITH") && !BEFORE_CHEAP_SUBQUERY.has(before));
    if (open.length > MAX_OPEN) return true;
    if (grammar === "postgresql" && inARow > MAX_COSTLY_LEVELS) return true;
    if (grammar !== "generic" && open.filter(Boolean).length > MAX_COSTLY_LEVELS) return true;
  }
  return false;
}

function assertValid(engine: DcpSqlEngine, verdict: GrammarVerdict | undefined): void {
  if (verdict === undefined) refuseAsTooCostly(engine);
  if (verdict.kind === "syntaxError") {
    refuse(
      engine,
      "SyntaxError",
      `Invalid ${engine} SQL: ${verdict.message || "parser rejected the statement"}`,
    );
  }
  if (verdict.kind === "severalStatements") {
    refuse(engine, "MultipleStatements", "SQL must contain exactly one statement.");
  }
}

function refuseAsTooCostly(engine: DcpSqlEngine): never {
  refuse(
    engine,
    "SyntaxError",
    `Invalid ${engine} SQL: the statement is too long or too complex to check`,
  );
}

function refuse(
  engine: DcpSqlEngine,
  reason: DcpLocalSqlValidationError["reason"],
  message: string,
): never {
  throw new DcpLocalSqlValidationError({ reason, message, engine });
}
