/**
 * Blanks out comments and quoted text in SQL, so that checks can search the rest as plain text.
 * Also quotes and unquotes names. The rules must split a text into tokens exactly as each engine
 * does: SQL that runs, but is taken for quoted text here, would escape the checks.
 */
import { getSqlDialectProfile } from "./dialect-profiles.ts";
import { quoteWithDoubleQuotes } from "./dialect-profiles/profile.ts";

export interface SqlLexicalSpan {
  /** The offset of the comment or the opening quote, which is after the E of a string like E'a'. */
  readonly start: number;
  /** The offset after the span's last character. */
  readonly end: number;
  readonly kind:
    | "Comment"
    | "SingleQuoted"
    | "DoubleQuoted"
    | "BacktickQuoted"
    | "BracketQuoted"
    | "DollarQuoted";
  /**
   * True for a string such as E'a', in which a backslash escapes the next character. The span
   * includes the string's continuations on later lines.
   */
  readonly explicitEscapeString: boolean;
}

export type SqlMaskResult =
  | {
      readonly _tag: "Masked";
      readonly value: {
        /**
         * The SQL with spaces in place of the spans. Its line feeds and its length stay the same.
         */
        readonly sql: string;
        /** The offsets of the semicolons outside of all spans. */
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
 * An unknown `dialect` gets only the rules that all dialects share. `warehouseSyntax` adds the
 * dialect's other comment markers, backslash escapes and triple quotes. Offsets count UTF-16 code
 * units.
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

/**
 * Removes the quotes of a name. Undefined if the text is not exactly one quoted name. Throws
 * `UnsupportedSqlDialectError` for a dialect without a profile.
 */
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

/** A dialect's rules for comments and quotes. All dialects have `--` and block comments. */
interface LexicalRules {
  /** The characters that open a quoted text. */
  readonly quotes: string;
  /** The tag that opens a dollar-quoted text, such as `$$` or `$body$`. */
  readonly dollarTag?: RegExp;
  readonly hasEscapeStrings?: boolean;
  /** After a character that matches, a "$" or an E belongs to a name and does not open a string. */
  readonly nameCharacter?: RegExp;
  readonly warehouse?: WarehouseSyntax;
}

interface WarehouseSyntax {
  readonly lineComment?: string;
  /** The quotes in which a backslash escapes the next character. */
  readonly backslashIn: string;
  readonly hasTripleQuotes?: boolean;
}

/** PostgreSQL accepts every non-ASCII character, even a space, as a letter of names and tags. */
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

/** The `end` of a span that is never closed. */
const UNTERMINATED = -1;

function spanStartingAt(
  sql: string,
  start: number,
  rules: LexicalRules,
  warehouse: WarehouseSyntax | undefined,
): SqlLexicalSpan | undefined {
  const character = sql.charAt(start);
  const otherLineComment = warehouse?.lineComment;
  if (
    sql.startsWith("--", start) ||
    (otherLineComment !== undefined && sql.startsWith(otherLineComment, start))
  ) {
    return { start, end: endOfLine(sql, start), kind: "Comment", explicitEscapeString: false };
  }
  if (sql.startsWith("/*", start)) {
    const end = endAfter("*/", sql, start + 2);
    return { start, end, kind: "Comment", explicitEscapeString: false };
  }
  if (character === "$") {
    const tag = dollarTagAt(sql, start, rules);
    if (tag === undefined) return undefined;
    const end = endAfter(tag, sql, start + tag.length);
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

function endAfter(closing: string, sql: string, from: number): number {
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

/** Two quotes in a row have no meaning here. Only three of them end the string. */
function endOfTripleQuoted(sql: string, from: number, closing: string): number {
  let offset = from;
  while (offset < sql.length) {
    if (sql.startsWith(closing, offset)) return offset + closing.length;
    offset += sql[offset] === "\\" ? 2 : 1;
  }
  return UNTERMINATED;
}

/** A string such as E'a' can continue on later lines, where backslashes escape too. */
function endOfEscapeString(sql: string, from: number): number {
  let end = endOfQuoted(sql, from, "'", true);
  while (end !== UNTERMINATED) {
    const nextQuote = continuingQuote(sql, end);
    if (nextQuote === undefined) return end;
    end = endOfQuoted(sql, nextQuote + 1, "'", true);
  }
  return UNTERMINATED;
}

/**
 * The offset of the quote that continues a string which has ended at `from`. There must be a line
 * break between them, and nothing else but white space and `--` comments.
 */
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
