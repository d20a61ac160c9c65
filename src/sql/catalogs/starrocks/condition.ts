/** The condition functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const conditionFunctions: readonly FunctionEntry[] = [
  {
    name: "CASE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "condition-functions/case_when",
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
