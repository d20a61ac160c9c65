/** The map functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const mapFunctions: readonly FunctionEntry[] = [
  {
    name: "CARDINALITY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DISTINCT_MAP_KEYS",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ELEMENT_AT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MAP_APPLY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MAP_CONCAT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MAP_FILTER",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MAP_FROM_ARRAYS",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MAP_KEYS",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MAP_SIZE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MAP_VALUES",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TRANSFORM_KEYS",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TRANSFORM_VALUES",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
