/**
 * Blanks out comments and quoted text in SQL, so that a plain search in the rest is not fooled by them,
 * and quotes and unquotes names. The rules are those by which each engine splits a text into tokens:
 * where the mask took running SQL for quoted text, a check would let that SQL through.
 */
import { getSqlDialectProfile } from "./dialect-profiles.ts";
import { quoteWithDoubleQuotes } from "./dialect-profiles/profile.ts";

export interface SqlLexicalSpan {
  /** Where the comment or the opening quote begins; a string's E prefix stands before it. */
  readonly start: number;
  /** Just behind the last character. */
  readonly end: number;
  readonly kind:
    | "Comment"
    | "SingleQuoted"
    | "DoubleQuoted"
    | "BacktickQuoted"
    | "BracketQuoted"
    | "DollarQuoted";
  /** True for a string with E prefix, where backslashes escape; its continuations belong to the span. */
  readonly explicitEscapeString: boolean;
}

export type SqlMaskResult =
  | {
      readonly _tag: "Masked";
      readonly value: {
        /** As long as the original, with the same line feeds and spaces for all else inside spans. */
        readonly sql: string;
        /** Where each ";" outside the spans stands. */
        readonly statementSeparators: readonly number[];
        readonly spans: readonly SqlLexicalSpan[];
      };
    }
  | {
      readonly _tag: "UnterminatedSqlSpan";
      readonly kind: "BlockComment" | "QuotedValueOrIdentifier";
      readonly start: number;
    };

/**
 * `dialect` may be any text. `warehouseSyntax` adds the dialect's further comment markers, backslash
 * escapes and triple quotes. All offsets count UTF-16 code units.
 */
export function maskSqlLexically(input: {
  readonly sql: string;
  readonly dialect: string;
  readonly warehouseSyntax?: boolean | undefined;
}): SqlMaskResult {
  const { sql } = input;
  const rules = LEXICAL_RULES.get(input.dialect) ?? ANY_OTHER_DIALECT;
  const warehouse = input.warehouseSyntax === true ? rules.warehouse : undefined;

  const statementSeparators: number[] = [];
  const spans: SqlLexicalSpan[] = [];
  let masked = "";
  let copiedUpTo = 0;
  let offset = 0;
  while (offset < sql.length) {
    const span = spanStartingAt(sql, offset, rules, warehouse);
    if (span === undefined) {
      if (sql[offset] === ";") statementSeparators.push(offset);
      offset += 1;
      continue;
    }
    if (span.end === UNTERMINATED) {
      const kind = span.kind === "Comment" ? "BlockComment" : "QuotedValueOrIdentifier";
      return { _tag: "UnterminatedSqlSpan", kind, start: span.start };
    }
    spans.push(span);
    masked += sql.slice(copiedUpTo, span.start);
    masked += sql.slice(span.start, span.end).replace(/[^\n]/g, " ");
    copiedUpTo = offset = span.end;
  }
  masked += sql.slice(copiedUpTo);
  return { _tag: "Masked", value: { sql: masked, statementSeparators, spans } };
}

/** Throws `UnsupportedSqlDialectError` for a dialect without a profile. */
export function getSqlIdentifierEscaper(dialect: string): (identifier: string) => string {
  return getSqlDialectProfile(dialect).escapeIdentifier;
}

/** The bare name when the text is exactly one quoted name of the dialect; throws as the escaper does. */
export function unescapeSqlIdentifier(dialect: string, text: string): string | undefined {
  const bareName = unquote(text, getSqlIdentifierEscaper(dialect));
  return bareName === undefined && dialect === "mssql"
    ? unquote(text, quoteWithDoubleQuotes)
    : bareName;
}

function unquote(text: string, quote: (identifier: string) => string): string | undefined {
  const emptyName = quote("");
  const opening = emptyName.charAt(0);
  const closing = emptyName.charAt(1);
  if (text.length <= 2 || !text.startsWith(opening) || !text.endsWith(closing)) return undefined;
  const bareName = text.slice(1, -1).replaceAll(closing + closing, closing);
  return quote(bareName) === text ? bareName : undefined;
}

/** How a dialect splits text into tokens, beside the "--" and block comments that all of them have. */
interface LexicalRules {
  /** The characters that open a quoted span. */
  readonly quotes: string;
  /** Matched in place, at the "$". */
  readonly dollarTag?: RegExp;
  readonly hasEscapeStrings?: boolean;
  /** Behind such a character, a "$" or an E goes on with a name and opens nothing. */
  readonly nameCharacter?: RegExp;
  readonly warehouse?: WarehouseSyntax;
}

interface WarehouseSyntax {
  readonly lineComment?: string;
  /** The quotes inside which a backslash escapes. */
  readonly backslashIn: string;
  readonly hasTripleQuotes?: boolean;
}

/** PostgreSQL takes every character outside ASCII, even a space, as a letter of names and tags. */
const POSTGRES: LexicalRules = {
  quotes: `'"`,
  dollarTag: /\$(?:[A-Za-z_\u0080-\uffff][\w\u0080-\uffff]*)?\$/y,
  hasEscapeStrings: true,
  nameCharacter: /[\w$\u0080-\uffff]/,
};

const LEXICAL_RULES: ReadonlyMap<string, LexicalRules> = new Map<string, LexicalRules>([
  ["postgres", POSTGRES],
  ["redshift", { ...POSTGRES, warehouse: { backslashIn: "'" } }],
  [
    "snowflake",
    {
      quotes: `'"`,
      dollarTag: /\$\$/y,
      nameCharacter: /[\p{L}\p{M}\p{N}_$]/u,
      warehouse: { lineComment: "//", backslashIn: "'" },
    },
  ],
  [
    "bigquery",
    {
      quotes: `'"\``,
      warehouse: { lineComment: "#", backslashIn: `'"`, hasTripleQuotes: true },
    },
  ],
  ["databricks", { quotes: `'"\``, warehouse: { backslashIn: `'"` } }],
  ["starrocks", { quotes: `'"\``, warehouse: { lineComment: "#", backslashIn: `'"` } }],
  ["mssql", { quotes: `'"[` }],
]);
const ANY_OTHER_DIALECT: LexicalRules = { quotes: `'"` };

const QUOTES: Readonly<Record<string, { kind: SqlLexicalSpan["kind"]; closing: string }>> = {
  "'": { kind: "SingleQuoted", closing: "'" },
  '"': { kind: "DoubleQuoted", closing: '"' },
  "`": { kind: "BacktickQuoted", closing: "`" },
  "[": { kind: "BracketQuoted", closing: "]" },
};

/** The `end` of a span that the text does not close. */
const UNTERMINATED = -1;

function spanStartingAt(
  sql: string,
  start: number,
  rules: LexicalRules,
  warehouse: WarehouseSyntax | undefined,
): SqlLexicalSpan | undefined {
  const character = sql.charAt(start);
  const furtherLineComment = warehouse?.lineComment;
  if (
    sql.startsWith("--", start) ||
    (furtherLineComment !== undefined && sql.startsWith(furtherLineComment, start))
  ) {
    return { start, end: endOfLine(sql, start), kind: "Comment", explicitEscapeString: false };
  }
  if (sql.startsWith("/*", start)) {
    const end = endBehind("*/", sql, start + 2);
    return { start, end, kind: "Comment", explicitEscapeString: false };
  }
  if (character === "$") {
    const tag = dollarTagAt(sql, start, rules);
    if (tag === undefined) return undefined;
    const end = endBehind(tag, sql, start + tag.length);
    return { start, end, kind: "DollarQuoted", explicitEscapeString: false };
  }
  if (!rules.quotes.includes(character)) return undefined;

  const { kind, closing } = QUOTES[character]!;
  if (
    warehouse?.hasTripleQuotes &&
    character !== "`" &&
    sql.startsWith(character.repeat(3), start)
  ) {
    const end = endOfTripleQuoted(sql, start + 3, character.repeat(3));
    return { start, end, kind, explicitEscapeString: false };
  }
  if (kind === "SingleQuoted" && hasEscapePrefix(sql, start, rules)) {
    return { start, end: endOfEscapeString(sql, start + 1), kind, explicitEscapeString: true };
  }
  const backslashEscapes = warehouse?.backslashIn.includes(character) ?? false;
  const end = endOfQuoted(sql, start + 1, closing, backslashEscapes);
  return { start, end, kind, explicitEscapeString: false };
}

function dollarTagAt(sql: string, start: number, rules: LexicalRules): string | undefined {
  if (rules.dollarTag === undefined || continuesName(sql, start, rules)) return undefined;
  rules.dollarTag.lastIndex = start;
  return rules.dollarTag.exec(sql)?.[0];
}

function hasEscapePrefix(sql: string, quote: number, rules: LexicalRules): boolean {
  const prefix = sql.charAt(quote - 1);
  return (
    rules.hasEscapeStrings === true &&
    (prefix === "E" || prefix === "e") &&
    !continuesName(sql, quote - 1, rules)
  );
}

function continuesName(sql: string, offset: number, { nameCharacter }: LexicalRules): boolean {
  return nameCharacter?.test(sql.charAt(offset - 1)) ?? false;
}

function endOfLine(sql: string, from: number): number {
  let end = from;
  while (end < sql.length && sql[end] !== "\n" && sql[end] !== "\r") end += 1;
  return end;
}

function endBehind(closing: string, sql: string, from: number): number {
  const found = sql.indexOf(closing, from);
  return found === -1 ? UNTERMINATED : found + closing.length;
}

function endOfQuoted(
  sql: string,
  from: number,
  closing: string,
  backslashEscapes: boolean,
): number {
  let offset = from;
  while (offset < sql.length) {
    if (sql[offset] === closing) {
      if (sql[offset + 1] !== closing) return offset + 1;
      offset += 2;
    } else {
      offset += backslashEscapes && sql[offset] === "\\" ? 2 : 1;
    }
  }
  return UNTERMINATED;
}

/** Doubled quotes mean nothing here: only three in a row end the string. */
function endOfTripleQuoted(sql: string, from: number, closing: string): number {
  let offset = from;
  while (offset < sql.length) {
    if (sql.startsWith(closing, offset)) return offset + closing.length;
    offset += sql[offset] === "\\" ? 2 : 1;
  }
  return UNTERMINATED;
}

/** Continuations keep the backslash escapes of the string they go on with. */
function endOfEscapeString(sql: string, from: number): number {
  let end = endOfQuoted(sql, from, "'", true);
  while (end !== UNTERMINATED) {
    const nextQuote = continuingQuote(sql, end);
    if (nextQuote === undefined) return end;
    end = endOfQuoted(sql, nextQuote + 1, "'", true);
  }
  return UNTERMINATED;
}

/** The quote that goes on with a string: only a line break, white space and "--" comments lie between. */
function continuingQuote(sql: string, from: number): number | undefined {
  let hasLineBreak = false;
  let offset = from;
  while (offset < sql.length) {
    if (sql.startsWith("--", offset)) {
      offset = endOfLine(sql, offset);
    } else if (" \t\n\r\f\v".includes(sql.charAt(offset))) {
      hasLineBreak ||= sql[offset] === "\n" || sql[offset] === "\r";
      offset += 1;
    } else {
      break;
    }
  }
  return hasLineBreak && sql[offset] === "'" ? offset : undefined;
}
