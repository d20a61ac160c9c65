/** The values of the places at which the system prompt and `AGENTS.md` speak of CSV files. */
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
