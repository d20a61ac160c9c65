/** The navigation functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const navigationFunctions: readonly FunctionEntry[] = [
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
    name: "PERCENTILE_CONT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "PERCENTILE_DISC",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
