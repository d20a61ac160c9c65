/** The array functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const arrayFunctions: readonly FunctionEntry[] = [
  {
    name: "ARRAY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ARRAY_CONCAT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ARRAY_FIRST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ARRAY_LAST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ARRAY_LENGTH",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ARRAY_REVERSE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ARRAY_SLICE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ARRAY_TO_STRING",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "GENERATE_ARRAY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "GENERATE_DATE_ARRAY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "GENERATE_TIMESTAMP_ARRAY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "UNNEST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
