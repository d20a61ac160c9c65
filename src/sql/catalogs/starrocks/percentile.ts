/** The percentile functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Lists the StarRocks functions around the PERCENTILE sketch, which work as a chain:
 * PERCENTILE_HASH turns one number into a sketch, PERCENTILE_UNION merges the sketches of a group,
 * and PERCENTILE_APPROX_RAW reads an estimate from the result. The fraction p runs from 0 to 1, so
 * the median is 0.5 and not 50; a sketch that holds only 42 gives 42 there. PERCENTILE_EMPTY takes
 * no arguments, so its snippet has no stop but the final $0.
 */
export const percentileFunctions: readonly FunctionEntry[] = [
  {
    name: "PERCENTILE_APPROX_RAW",
    signature: "PERCENTILE_APPROX_RAW(percentile_value, p) -> DOUBLE",
    description: "Estimates the value at a fraction p from 0 to 1 out of a PERCENTILE sketch.",
    example: "SELECT PERCENTILE_APPROX_RAW(PERCENTILE_HASH(42), 0.5); -- 42",
    snippet: "PERCENTILE_APPROX_RAW($1, $2)$0",
  },
  {
    name: "PERCENTILE_EMPTY",
    signature: "PERCENTILE_EMPTY() -> PERCENTILE",
    description: "Returns a PERCENTILE sketch without values, to fill gaps when loading.",
    example: "SELECT PERCENTILE_EMPTY();",
    snippet: "PERCENTILE_EMPTY()$0",
  },
  {
    name: "PERCENTILE_HASH",
    signature: "PERCENTILE_HASH(x) -> PERCENTILE",
    description: "Returns a PERCENTILE sketch that holds one number.",
    example: "SELECT PERCENTILE_HASH(total) FROM orders;",
    snippet: "PERCENTILE_HASH($1)$0",
  },
  {
    name: "PERCENTILE_UNION",
    signature: "PERCENTILE_UNION(percentile_value) -> PERCENTILE",
    description: "Merges the PERCENTILE sketches of a group into one.",
    example: "SELECT PERCENTILE_UNION(PERCENTILE_HASH(total)) FROM orders;",
    snippet: "PERCENTILE_UNION($1)$0",
  },
];
