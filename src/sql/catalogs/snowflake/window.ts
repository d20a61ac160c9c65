/** The window functions of Snowflake. */
import type { FunctionEntry } from "../format.ts";

export const windowFunctions: readonly FunctionEntry[] = [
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
    name: "FIRST_VALUE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "LAG",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "LAST_VALUE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "LEAD",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NTH_VALUE",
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
  {
    name: "RATIO_TO_REPORT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
