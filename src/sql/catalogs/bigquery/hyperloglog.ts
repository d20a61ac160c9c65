/** The HyperLogLog++ functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes functions that estimate distinct counts through sketches, which are stored as BYTES.
 * Data flows from INIT, which turns raw values into a sketch, through MERGE_PARTIAL, which
 * combines sketches and stays a sketch, to EXTRACT or MERGE, which end in an INT64. Merging daily
 * sketches counts a visitor seen on two days once, whereas adding up the daily EXTRACT results
 * would count that visitor twice. The INIT template leaves out the precision, so an inserted call
 * uses 15.
 */
export const hyperloglogFunctions: readonly FunctionEntry[] = [
  {
    name: "HLL_COUNT.EXTRACT",
    signature: "HLL_COUNT.EXTRACT(sketch) -> INT64",
    description: "Estimates the number of distinct values in one HyperLogLog++ sketch.",
    example: "SELECT HLL_COUNT.EXTRACT(HLL_COUNT.INIT(region)) FROM orders",
    snippet: "HLL_COUNT.EXTRACT($1)$0",
  },
  {
    name: "HLL_COUNT.INIT",
    signature: "HLL_COUNT.INIT(input[, precision]) -> BYTES",
    description:
      "Collects the values of a group in a HyperLogLog++ sketch, with a precision from 10 to 24 that is 15 unless given.",
    example: "SELECT HLL_COUNT.INIT(region) FROM orders",
    snippet: "HLL_COUNT.INIT($1)$0",
  },
  {
    name: "HLL_COUNT.MERGE",
    signature: "HLL_COUNT.MERGE(sketch) -> INT64",
    description:
      "Merges the HyperLogLog++ sketches of a group and returns the estimated number of distinct values.",
    example: "SELECT HLL_COUNT.MERGE(visitors) FROM daily_sketches",
    snippet: "HLL_COUNT.MERGE($1)$0",
  },
  {
    name: "HLL_COUNT.MERGE_PARTIAL",
    signature: "HLL_COUNT.MERGE_PARTIAL(sketch) -> BYTES",
    description: "Merges the HyperLogLog++ sketches of a group into one new sketch.",
    example: "SELECT HLL_COUNT.MERGE_PARTIAL(visitors) FROM daily_sketches",
    snippet: "HLL_COUNT.MERGE_PARTIAL($1)$0",
  },
];
