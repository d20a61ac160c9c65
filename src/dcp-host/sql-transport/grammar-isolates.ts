/**
 * Runs the SQL grammars in isolates, which have their own threads and can be stopped. So a query
 * that takes minutes to parse delays only its own run. Worker threads are no alternative: a process
 * that may start them can use them to escape its permission restrictions.
 */
import { readFile } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import ivm from "isolated-vm";
import { limitConcurrency } from "../../base/concurrency-limit.ts";
import type { GrammarKind, GrammarVerdict } from "./grammars.ts";
import type { AskGrammar } from "./sql-checks.ts";

const SCRIPT = new URL("sql-grammars.js", import.meta.url);
/** A long but ordinary query takes three seconds the first time, more on a busy machine. */
const TIME_LIMIT_MS = 60_000;
const MEMORY_LIMIT_MB = 1_024;
/** How long a check waits for a busy isolate. Starting a new isolate takes about as long. */
const MAX_WAIT_MS = 1_000;
/** How long an idle isolate is kept. It holds 100 MB or more. */
const IDLE_LIMIT_MS = 5 * 60_000;

interface Grammars {
  readonly isolate: ivm.Isolate;
  readonly judge: Promise<ivm.Reference>;
}

/** An idle isolate, reused for the next check, since a grammar gets faster with use. */
let spare: Grammars | undefined;
let spareExpiry: NodeJS.Timeout | undefined;
const inTurn = limitConcurrency(1);

/** Returns the grammar check for one execution. Aborting `signal` ends the running check. */
export function openGrammarCheck(signal: AbortSignal, script: URL | string = SCRIPT): AskGrammar {
  return (kind, text) => {
    const checked = Promise.withResolvers<GrammarVerdict | undefined>();
    void inTurn(async () => {
      const work = check(script, kind, text, signal);
      checked.resolve(work);
      await Promise.race([work.catch(() => {}), wait(MAX_WAIT_MS, undefined, { ref: false })]);
    });
    return checked.promise;
  };
}

async function check(
  script: URL | string,
  kind: GrammarKind,
  text: string,
  signal: AbortSignal,
): Promise<GrammarVerdict | undefined> {
  signal.throwIfAborted();
  const grammars = takeSpare() ?? startGrammars(script);
  const { isolate } = grammars;
  const end = () => {
    if (!isolate.isDisposed) isolate.dispose();
  };
  const timeLimit = setTimeout(end, TIME_LIMIT_MS);
  signal.addEventListener("abort", end);
  try {
    const judge = await grammars.judge;
    const verdict = await judge.apply(undefined, [kind, text], { result: { copy: true } });
    // Reuses the isolate only if the grammars' caches leave enough memory for the next query.
    const { used_heap_size: usedBytes } = await isolate.getHeapStatistics();
    if (spare === undefined && usedBytes < (MEMORY_LIMIT_MB / 2) * 2 ** 20 && !isolate.isDisposed)
      keepAsSpare(grammars);
    return verdict as GrammarVerdict;
  } catch (error) {
    if (isolate.isDisposed) return undefined; // out of time or memory, or aborted
    throw error;
  } finally {
    clearTimeout(timeLimit);
    signal.removeEventListener("abort", end);
    if (spare !== grammars) end();
  }
}

function takeSpare(): Grammars | undefined {
  const taken = spare;
  spare = undefined;
  clearTimeout(spareExpiry);
  return taken;
}

function keepAsSpare(grammars: Grammars): void {
  spare = grammars;
  spareExpiry = setTimeout(() => takeSpare()?.isolate.dispose(), IDLE_LIMIT_MS).unref();
}

function startGrammars(script: URL | string): Grammars {
  const isolate = new ivm.Isolate({ memoryLimit: MEMORY_LIMIT_MB });
  const load = async () => {
    const source = `${await readFile(script, "utf8")}; grammars.judgeByGrammar`;
    const context = await isolate.createContext();
    return await context.eval(source, { reference: true });
  };
  return { isolate, judge: load() };
}
