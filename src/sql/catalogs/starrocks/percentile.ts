/** The percentile functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const percentileFunctions: readonly FunctionEntry[] = [
  {
    name: "PERCENTILE_APPROX_RAW",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PERCENTILE_EMPTY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PERCENTILE_HASH",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PERCENTILE_UNION",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
