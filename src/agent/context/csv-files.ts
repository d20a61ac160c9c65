/** Recognises CSV files, and holds the sentences about them that several prompts share. */
import { shellJson, shellText } from "../../base/shell-words.ts";

/** Tab-separated files count too. */
export function isCsvFile(name: string, path: string, fileType?: string | null): boolean {
  return (
    [name, path].some((text) => /\.[ct]sv$/i.test(text)) ||
    /\b(?:csv|tab-separated-values)\b/i.test(fileType ?? "")
  );
}

/**
 * Returns the command with which an agent loads a file's rows into its database, as a node of its
 * data flow. `input` is the complete input of the connector.
 */
export function csvLoadCommand(
  sourceKey: "local" | "uploaded",
  input: Readonly<Record<string, string | boolean>>,
  name: string,
): string {
  return `kelto node external-source create --connector csv-file@1.0.0 --source-key ${sourceKey} --input ${shellJson(input)} --execute --name ${shellText(name)}`;
}

export const CSV_PREVIEW_WARNING =
  "Do not use Read, cat, sed, awk, or broad shell previews to inspect CSV/TSV row contents for analysis; the file may be large.";

export const CSV_AUTHORITY_RULE =
  'A tagged CSV/TSV file is the authoritative dataset for requests about "this data". Do not substitute warehouse tables, metrics, public data or cloud data unless the user asks for them.';

export const CSV_SCHEMA_COMMAND = `kelto node duckdb "SELECT name, type FROM pragma_table_info('{outputTableName:<csv-node-id>}') ORDER BY cid" --name "csv_schema"`;

export const DESCRIBE_WARNING =
  "Do not use `DESCRIBE SELECT * FROM {outputTableName:...}` inside `kelto node duckdb`: node queries are materialized with `CREATE TABLE AS ...`.";

/** Stands in the prompts after the command that loads a file. */
export const CSV_INSPECTION_LINE = `After loading, inspect columns with: ${CSV_SCHEMA_COMMAND}. ${DESCRIBE_WARNING}`;
