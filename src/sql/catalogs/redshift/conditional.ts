/** The conditional functions of Amazon Redshift. */
import type { FunctionEntry } from "../format.ts";

export const conditionalFunctions: readonly FunctionEntry[] = [
  {
    name: "CASE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "r_CASE_function",
  },
  {
    name: "COALESCE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "r_NVL_function",
  },
  {
    name: "DECODE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "r_DECODE_expression",
  },
  {
    name: "GREATEST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "r_GREATEST_LEAST",
  },
  {
    name: "LEAST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "r_GREATEST_LEAST",
  },
  {
    name: "NVL",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "r_NVL_function",
  },
  {
    name: "NVL2",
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
    docPath: "r_NULLIF_function",
  },
];
