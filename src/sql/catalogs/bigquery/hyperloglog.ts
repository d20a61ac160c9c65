/** The HyperLogLog++ functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const hyperloglogFunctions: readonly FunctionEntry[] = [
  {
    name: "HLL_COUNT.EXTRACT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "HLL_COUNT.INIT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "HLL_COUNT.MERGE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "HLL_COUNT.MERGE_PARTIAL",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
