/** The date functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const dateFunctions: readonly FunctionEntry[] = [
  {
    name: "CURRENT_DATE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATE_ADD",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATE_DIFF",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATE_FROM_UNIX_DATE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATE_SUB",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATE_TRUNC",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "EXTRACT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "FORMAT_DATE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "LAST_DAY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PARSE_DATE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "UNIX_DATE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
