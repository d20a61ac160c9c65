/**
 * Values from outside as single arguments of a POSIX shell command. JSON quoting is not enough:
 * between double quotes the shell still runs `$(…)` and what stands in backticks.
 */

/** In single quotes, always. */
export function quoteForShell(value: string): string {
  return `'${value.replaceAll("'", `'"'"'`)}'`;
}

/** Bare when the shell reads it as it stands, else in single quotes. */
export function shellWord(value: string): string {
  return /^[\w./:@+-]+$/.test(value) ? value : quoteForShell(value);
}

/** In double quotes and on one line, for titles: a line break arrives as the two characters `\n`. */
export function shellText(value: string): string {
  return JSON.stringify(value).replace(/[$`]/g, "\\$&");
}

/** The value as JSON, in single quotes. */
export function shellJson(value: unknown): string {
  return `'${JSON.stringify(value).replaceAll("'", "\\u0027")}'`;
}
