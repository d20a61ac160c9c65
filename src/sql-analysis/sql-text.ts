/**
 * Handles SQL as plain text, without a syntax tree. Used mostly for the SQL expressions of
 * dimensions, measures and joins in a dataset's documentation.
 */
import { isSupportedSqlDialect } from "../sql/dialect-keys.ts";
import { maskSqlLexically, unescapeSqlIdentifier } from "../sql/sql-lexical-mask.ts";

export const isPlainIdentifier = (text: string) => /^[\p{L}_][\p{L}\p{N}_$]*$/u.test(text);

export const collapseWhitespace = (text: string) =>
  text.replace(/\s+/g, " ").trim().replace(/;$/, "");

/** `${amount}` becomes `amount`. */
export const expandTemplatePlaceholders = (text: string) =>
  text.replace(/\$\{([A-Za-z_]\w+)\}/g, "$1");

/** `${TABLE}.amount` becomes `amount`. */
export const withoutTablePlaceholders = (text: string) => text.replace(/\$\{TABLE\}\./gi, "");

/** Blanks out comments and quoted text. Undefined if a quote or a comment is not closed. */
export function maskSqlForDialect(sql: string, dialect?: string) {
  const warehouseSyntax = dialect !== undefined;
  const mask = maskSqlLexically({ sql, dialect: dialect ?? "bigquery", warehouseSyntax });
  return mask._tag === "Masked" ? mask.value : undefined;
}

export function stripSqlComments(text: string, dialect?: string): string {
  const comments = maskSqlForDialect(text, dialect)?.spans.filter(({ kind }) => kind === "Comment");
  return (comments ?? [])
    .reduceRight((rest, { start, end }) => `${rest.slice(0, start)} ${rest.slice(end)}`, text)
    .trim();
}

/** Removes the quotes of a name. Undefined if the text is not exactly one quoted name. */
export function unquoteIdentifier(text: string, dialect?: string): string | undefined {
  return dialect !== undefined && isSupportedSqlDialect(dialect)
    ? unescapeSqlIdentifier(dialect, text)
    : undefined;
}

/**
 * Blanks out comments and quoted text, but keeps the quoted names of functions: `"COUNT"(x)`
 * becomes `COUNT(x)`. Undefined if a quote or a comment is not closed.
 */
export function unquoteCalledIdentifiers(text: string, dialect?: string): string | undefined {
  const mask = maskSqlForDialect(text, dialect);
  return mask?.spans.reduceRight((masked, { kind, start, end }) => {
    const isCalled = kind !== "Comment" && /^\s*\(/.test(mask.sql.slice(end));
    const name = isCalled ? unquoteIdentifier(text.slice(start, end), dialect) : undefined;
    return name !== undefined && isPlainIdentifier(name)
      ? masked.slice(0, start) + name + masked.slice(end)
      : masked;
  }, mask.sql);
}

/**
 * Whether the text calls a function that passes the test, outside of subqueries. `test` gets the
 * function's name in upper case.
 */
export function hasTopLevelCallTo(text: string, test: (name: string) => boolean): boolean {
  const tokens = text.toUpperCase().match(/[\p{L}_][\p{L}\p{N}_$]*|\S/gu) ?? [];
  const opensSubquery: boolean[] = [];
  for (const [index, token] of tokens.entries()) {
    if (token === ")") opensSubquery.pop();
    if (token !== "(") continue;
    const name = tokens[index - 2] === "." ? undefined : tokens[index - 1];
    if (name !== undefined && !opensSubquery.includes(true) && test(name)) return true;
    opensSubquery.push(tokens[index + 1] === "SELECT" || tokens[index + 1] === "WITH");
  }
  return false;
}
