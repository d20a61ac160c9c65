/** The conversion functions of Microsoft SQL Server. */
import type { FunctionEntry } from "../format.ts";

export const conversionFunctions: readonly FunctionEntry[] = [
  {
    name: "CAST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "t-sql/functions/cast-and-convert-transact-sql",
  },
  {
    name: "CONVERT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "t-sql/functions/cast-and-convert-transact-sql",
  },
  {
    name: "PARSE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TRY_CAST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TRY_CONVERT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TRY_PARSE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
