/** The values for placeholders about CSV files in the system prompt and in `AGENTS.md`. */
import {
  CSV_AUTHORITY_RULE,
  CSV_PREVIEW_WARNING,
  CSV_SCHEMA_COMMAND,
  csvLoadCommand,
  DESCRIBE_WARNING,
} from "../context/csv-files.ts";

export const CSV_PLACEHOLDERS = {
  csvAuthorityRule: CSV_AUTHORITY_RULE,
  csvPreviewWarning: CSV_PREVIEW_WARNING,
  csvLoadCommand: csvLoadCommand(
    "local",
    { localSourceRef: "<desktop-local-source-ref>", displayName: "<file-name>", hasHeaders: true },
    "<name>",
  ),
  csvSchemaCommand: CSV_SCHEMA_COMMAND,
  describeWarning: DESCRIBE_WARNING,
};
