/** The range functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const rangeFunctions: readonly FunctionEntry[] = [
  {
    name: "RANGE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "RANGE_CONTAINS",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "RANGE_END",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "RANGE_INTERSECT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "RANGE_OVERLAPS",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "RANGE_SESSIONIZE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "RANGE_START",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "GENERATE_RANGE_ARRAY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
