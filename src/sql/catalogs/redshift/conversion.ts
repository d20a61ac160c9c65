/** The conversion functions of Amazon Redshift. */
import type { FunctionEntry } from "../format.ts";

export const conversionFunctions: readonly FunctionEntry[] = [
  {
    name: "CAST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "r_CAST_function",
  },
  {
    name: "CONVERT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "r_CONVERT_function",
  },
  {
    name: "TRY_CAST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TO_CHAR",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TO_DATE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "r_TO_DATE_function",
  },
  {
    name: "TO_NUMBER",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TEXT_TO_INT_ALT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TEXT_TO_NUMERIC_ALT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
