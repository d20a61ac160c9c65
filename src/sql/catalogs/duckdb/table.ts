/** The table functions of DuckDB. */
import type { FunctionEntry } from "../format.ts";

/**
 * Lists the handwritten records for functions that DuckDB calls in FROM. The readers set their own
 * `docPath`, with an anchor after "#", and each _AUTO name repeats the path of the function it
 * stands for, so both must change together. GENERATE_SERIES and RANGE have none and depend on the
 * fallback rule given to `functionDocs`. They differ only in the end value: GENERATE_SERIES(1, 5)
 * gives the five rows 1 to 5, RANGE(1, 5) the four rows 1 to 4. The readers' snippets already hold
 * the quotes around `$1`, so only the bare path is typed there, and optional arguments are left
 * out.
 */
export const tableFunctions: readonly FunctionEntry[] = [
  {
    name: "READ_PARQUET",
    signature: "READ_PARQUET(path[, options]) -> TABLE",
    description: "Reads the rows of one Parquet file, or of all that a list or a pattern names.",
    example: "SELECT * FROM READ_PARQUET('orders.parquet')",
    snippet: "READ_PARQUET('$1')$0",
    docPath: "data/parquet/overview#parquet-files",
  },
  {
    name: "READ_CSV",
    signature: "READ_CSV(path[, options]) -> TABLE",
    description:
      "Reads CSV files as a table, working out the delimiter, the header and the types unless they are given.",
    example: "SELECT * FROM READ_CSV('orders.csv')",
    snippet: "READ_CSV('$1')$0",
    docPath: "data/csv/overview#csv-files",
  },
  {
    name: "READ_CSV_AUTO",
    signature: "READ_CSV_AUTO(path[, options]) -> TABLE",
    description:
      "Reads CSV files as a table, working out the delimiter, the header and the types unless they are given. Another name for READ_CSV.",
    example: "SELECT * FROM READ_CSV_AUTO('orders.csv')",
    snippet: "READ_CSV_AUTO('$1')$0",
    docPath: "data/csv/overview#csv-files",
  },
  {
    name: "READ_JSON",
    signature: "READ_JSON(path[, options]) -> TABLE",
    description:
      "Reads JSON files as a table, working out the layout and the columns unless they are given.",
    example: "SELECT * FROM READ_JSON('orders.json')",
    snippet: "READ_JSON('$1')$0",
    docPath: "extensions/json/loading_json#read_json-function",
  },
  {
    name: "READ_JSON_AUTO",
    signature: "READ_JSON_AUTO(path[, options]) -> TABLE",
    description:
      "Reads JSON files as a table, working out the layout and the columns unless they are given. Another name for READ_JSON.",
    example: "SELECT * FROM READ_JSON_AUTO('orders.json')",
    snippet: "READ_JSON_AUTO('$1')$0",
    docPath: "extensions/json/loading_json#read_json-function",
  },
  {
    name: "GENERATE_SERIES",
    signature: "GENERATE_SERIES(start, stop[, step]) -> list | TABLE",
    description: "In FROM, returns a row for each number from start to stop, with stop itself.",
    example: "SELECT * FROM GENERATE_SERIES(1, 5)",
    snippet: "GENERATE_SERIES($1, $2)$0",
  },
  {
    name: "RANGE",
    signature: "RANGE(start, stop[, step]) -> list | TABLE",
    description: "In FROM, returns a row for each number from start to stop, without stop itself.",
    example: "SELECT * FROM RANGE(1, 5)",
    snippet: "RANGE($1, $2)$0",
  },
  {
    name: "REPEAT",
    signature: "REPEAT(value, count) -> TABLE",
    description: "In FROM, returns a table with the given number of rows that all hold the value.",
    example: "SELECT * FROM REPEAT('hello', 3)",
    snippet: "REPEAT($1, $2)$0",
    docPath: "sql/table_functions/repeat",
  },
];
