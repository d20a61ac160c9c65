/** The conditional functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Lists CASE, COALESCE, IF, IFNULL and NULLIF as entries of one read-only array, in alphabetical
 * order and in the same record shape as the other catalogs of this folder.
 */
export const conditionalFunctions: readonly FunctionEntry[] = [
  {
    name: "CASE",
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
    name: "IF",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "IFNULL",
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
];
