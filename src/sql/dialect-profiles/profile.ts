/** The record that says how to write SQL in a dialect, and what several of these records share. */

export interface SqlDialectProfile {
  /** The dialect's key. It is `postgres` for `local` too, because they share one profile. */
  readonly type: string;
  readonly displayName: string;
  /** What is special about writing SQL in this dialect, one rule per line. */
  readonly syntaxRules: readonly string[];
  /** What makes a query correct or fast on this engine, one tip per line. */
  readonly operationalTips: readonly string[];
  /** How the engine names the columns of a result. */
  readonly columnNamingRules: string;
  readonly escapeIdentifier: (identifier: string) => string;
  readonly examples: readonly SqlCompletionExample[];
}

/** `completion` is the SQL that belongs between `prefix` and `suffix`. */
interface SqlCompletionExample {
  readonly prefix: string;
  readonly suffix: string;
  readonly context: {
    readonly objective: string;
    readonly schema: readonly {
      readonly name: string;
      readonly cols: readonly { readonly name: string; readonly type: string }[];
    }[];
  };
  readonly completion: string;
}

export const quoteWithDoubleQuotes = (identifier: string) =>
  `"${identifier.replaceAll('"', '""')}"`;

export const quoteWithBackticks = (identifier: string) => `\`${identifier.replaceAll("`", "``")}\``;

/**
 * Warehouses are loaded in batches, so "the last 7 days" must count from the newest row, not from
 * today.
 */
export const dataFreshnessTip = (
  currentTimeFunctions: string,
  instead = "find the maximum date value in a subquery in a WITH clause",
) =>
  `Do not assume data is fresh: do not use ${currentTimeFunctions} unless explicitly asked to; instead ${instead}.`;
