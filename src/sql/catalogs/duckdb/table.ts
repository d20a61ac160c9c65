/** The table functions of DuckDB. */
import type { FunctionEntry } from "../format.ts";

export const tableFunctions: readonly FunctionEntry[] = [
  {
    name: "READ_PARQUET",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "data/parquet/overview#parquet-files",
  },
  {
    name: "READ_CSV",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "data/csv/overview#csv-files",
  },
  {
    name: "READ_CSV_AUTO",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "data/csv/overview#csv-files",
  },
  {
    name: "READ_JSON",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "extensions/json/loading_json#read_json-function",
  },
  {
    name: "READ_JSON_AUTO",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "extensions/json/loading_json#read_json-function",
  },
  {
    name: "GENERATE_SERIES",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "RANGE",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "REPEAT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "sql/table_functions/repeat",
  },
];
