/** The interval functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const intervalFunctions: readonly FunctionEntry[] = [
  {
    name: "JUSTIFY_DAYS",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "JUSTIFY_HOURS",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "JUSTIFY_INTERVAL",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MAKE_INTERVAL",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
