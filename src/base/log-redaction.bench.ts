/**
 * Measures how long it takes to redact one megabyte of text: ordinary text, and the slowest texts
 * that we know.
 */
import { sanitizeLogValue } from "./log-redaction.ts";

const MEGABYTE = 1_000_000;
const prose =
  "The warehouse answered after 12 seconds, with two warnings. Please select another region or wait. ";

const cases = [
  ["prose", prose, 50],
  ["a log of short lines", "12:03:44.120 [nav] page loaded (200 ms)\n", 50],
  ["SQL", "select a, b from t join u on t.x = u.x where t.a > 5;\n", 500],
  ["words that open statements", "with ", 500],
  ["words that open statements, far from others", `${"with ".repeat(85)}into `, 500],
  ["words that follow in statements", "into ", 500],
  ["short paths", "/Users/a,", 500],
  ["one long path", "/Users/a", 500],
  ["an unbroken word", "x", 500],
] as const;

for (const [name, piece, aimMs] of cases) {
  const text = piece.repeat(MEGABYTE / piece.length);
  // Take the fastest of a few runs, so that other work on the machine does not count.
  const tookMs = Math.min(...Array.from({ length: 5 }, () => timeOf(text)));
  console.log(`${name}: ${tookMs.toFixed(0)} ms (aim: at most ${aimMs} ms)`);
}

function timeOf(text: string): number {
  const startedAt = performance.now();
  sanitizeLogValue(text);
  return performance.now() - startedAt;
}
