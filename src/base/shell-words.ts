/**
 * Quotes values from outside as single arguments of a POSIX shell command. JSON quoting is not
 * enough: between double quotes, the shell still runs commands in `$(…)` and in backticks.
 */

/** Always adds single quotes. */
export function quoteForShell(value: string): string {
  return `'${value.replaceAll("'", `'"'"'`)}'`;
}

/** Adds single quotes only if the value has characters that the shell could interpret. */
export function shellWord(value: string): string {
  return /^[\w./:@+-]+$/.test(value) ? value : quoteForShell(value);
}

/**
 * Adds double quotes. A line break becomes the two characters `\n`, so that the command stays on
 * one line.
 */
export function shellText(value: string): string {
  return JSON.stringify(value).replace(/[$`]/g, "\\$&");
}

/** Returns the value as JSON, in single quotes. */
export function shellJson(value: unknown): string {
  return `'${JSON.stringify(value).replaceAll("'", "\\u0027")}'`;
}
