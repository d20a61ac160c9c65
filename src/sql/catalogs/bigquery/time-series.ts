/** The time series functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const timeSeriesFunctions: readonly FunctionEntry[] = [
  {
    name: "DATE_BUCKET",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "DATETIME_BUCKET",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TIMESTAMP_BUCKET",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "GAP_FILL",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
