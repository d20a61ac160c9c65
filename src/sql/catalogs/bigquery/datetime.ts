/** The datetime functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const datetimeFunctions: readonly FunctionEntry[] = [
  {
    name: "CURRENT_DATETIME",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATETIME",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATETIME_ADD",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATETIME_DIFF",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATETIME_SUB",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATETIME_TRUNC",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "FORMAT_DATETIME",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PARSE_DATETIME",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
