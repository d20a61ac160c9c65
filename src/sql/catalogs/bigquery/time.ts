/** The time functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const timeFunctions: readonly FunctionEntry[] = [
  {
    name: "CURRENT_TIME",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "FORMAT_TIME",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PARSE_TIME",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TIME",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TIME_ADD",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TIME_DIFF",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TIME_SUB",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TIME_TRUNC",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
