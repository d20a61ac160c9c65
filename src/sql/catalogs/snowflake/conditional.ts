/** The conditional functions of Snowflake. */
import type { FunctionEntry } from "../format.ts";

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
    name: "DECODE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "IFF",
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
  {
    name: "NVL",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NVL2",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "ZEROIFNULL",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
