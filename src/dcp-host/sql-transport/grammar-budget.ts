/** A grammar works on the process's one thread and holds up all runs, so its work on a text has an end. */
import type { CommonTokenStream } from "antlr4ng";

/** For each item of a select list a grammar may read the rest of the text. About a second's work. */
const MAX_TOKEN_READS = 30_000_000;
/**
 * For a text of ever new shapes, each of which a grammar has to learn. The first long ordinary query
 * takes three seconds for that. It is processor time, so that a busy machine refuses no more.
 */
const MAX_PROCESSOR_MS = 8_000;
const CLOCK_INTERVAL_MS = 50;
const MAX_HINTED_CHARACTERS = 10_000;

export class GrammarBudgetError extends Error {}

let spend = () => {};

/** Throws a `GrammarBudgetError` when the metered tokens have cost too much. */
export function withinGrammarBudget<Result>(work: () => Result): Result {
  const startedAt = process.threadCpuUsage();
  let reads = 0;
  let nextLookAt = 0;
  spend = () => {
    if (++reads > MAX_TOKEN_READS) throw new GrammarBudgetError();
    if (reads % 16 !== 0 || Date.now() < nextLookAt) return;
    nextLookAt = Date.now() + CLOCK_INTERVAL_MS;
    if (process.threadCpuUsage(startedAt).user > MAX_PROCESSOR_MS * 1000)
      throw new GrammarBudgetError();
  };
  try {
    return work();
  } finally {
    spend = () => {};
  }
}

/** The search for the words that were expected in an error's place is not metered, and slow in a long text. */
export function withoutCostlyHints<Listener extends object>(
  listener: Listener,
  text = "", // the first lexer gets its listener before the grammar knows a text
): Listener {
  return text.length > MAX_HINTED_CHARACTERS
    ? Object.assign(listener, { getExpectedText: () => "" })
    : listener;
}

export function metered(tokens: CommonTokenStream): CommonTokenStream {
  const consume = tokens.consume.bind(tokens);
  tokens.consume = () => {
    spend();
    consume();
  };
  return tokens;
}
