/** The conversion functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const conversionFunctions: readonly FunctionEntry[] = [
  {
    name: "CAST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PARSE_BIGNUMERIC",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PARSE_NUMERIC",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "SAFE_CAST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
