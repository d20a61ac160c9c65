/** The approximate aggregate functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const approximateAggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "APPROX_COUNT_DISTINCT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "APPROX_QUANTILES",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "APPROX_TOP_COUNT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "APPROX_TOP_SUM",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
