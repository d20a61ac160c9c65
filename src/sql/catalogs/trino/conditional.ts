/** The conditional functions of Trino. */
import type { FunctionEntry } from "../format.ts";

export const conditionalFunctions: readonly FunctionEntry[] = [
  {
    name: "IF",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "COALESCE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NULLIF",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TRY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TRY_CAST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "CASE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
