/** The statistical aggregate functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const statisticalAggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "CORR",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "COVAR_POP",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "COVAR_SAMP",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "STDDEV",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "STDDEV_POP",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "STDDEV_SAMP",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "VAR_POP",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "VAR_SAMP",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "VARIANCE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
