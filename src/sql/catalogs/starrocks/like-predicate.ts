/** The like predicate functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const likePredicateFunctions: readonly FunctionEntry[] = [
  {
    name: "LIKE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "REGEXP",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "REGEXP_COUNT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "REGEXP_EXTRACT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "string-functions/regexp_extract",
  },
  {
    name: "REGEXP_EXTRACT_ALL",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "REGEXP_REPLACE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "REGEXP_SPLIT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
