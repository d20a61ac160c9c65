/** How long it takes to fill 100 parameters into 1 MB of SQL. */
import { substituteSqlParameters } from "./sql-parameters.ts";

const MEGABYTE = 1_000_000;
const names = Array.from({ length: 100 }, (_, index) => `p${index}`);
const lists = Object.fromEntries(names.map((name) => [name, ["a", "b"]]));
const emptyLists = Object.fromEntries(names.map((name) => [name, []]));
/**
 * An empty list has to match the UPPER call around its placeholder and then the whole IN
 * condition, whose operand is a call too. A filled list turns the inner call into
 * UPPER('a'),UPPER('b').
 */
const conditions = names
  .map((name) => `UPPER(column_${name}) IN (UPPER({{${name}}}))`)
  .join(" and ");
const unbrokenWord = "x".repeat(MEGABYTE);

/**
 * The repeated text holds 210 * 100 = 21,000 placeholders in about 0.88 MB. The last two cases put
 * a million characters before IN, which the lookbehind has to read.
 */
const cases = {
  "a query with 100 conditions, lists": [conditions.padEnd(MEGABYTE, " select 1"), lists],
  "a query with 100 conditions, empty lists": [
    conditions.padEnd(MEGABYTE, " select 1"),
    emptyLists,
  ],
  "nothing but conditions, lists": [`${conditions} and `.repeat(210), lists],
  "nothing but conditions, empty lists": [`${conditions} and `.repeat(210), emptyLists],
  "one unbroken word": [unbrokenWord, lists],
  "one unbroken word as operand": [`${unbrokenWord} IN ({{p0}})`, emptyLists],
  "blanks as far as the operand": [`x${" ".repeat(MEGABYTE)}IN ({{p0}})`, emptyLists],
} as const;

for (const [name, [sql, values]] of Object.entries(cases)) {
  // This run is not timed. It warms up the engine and the patterns before the measured run.
  substituteSqlParameters(sql, values);
  const startedAt = performance.now();
  substituteSqlParameters(sql, values);
  const tookMs = performance.now() - startedAt;
  console.log(`${name}: ${tookMs.toFixed(0)} ms (aim: well under 1000 ms)`);
}
