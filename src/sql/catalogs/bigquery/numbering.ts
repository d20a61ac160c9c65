/** The numbering functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const numberingFunctions: readonly FunctionEntry[] = [
  {
    name: "CUME_DIST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DENSE_RANK",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NTILE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PERCENT_RANK",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "RANK",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ROW_NUMBER",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
