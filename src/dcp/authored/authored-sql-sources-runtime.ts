/**
 * The module that plugins import as `@halvex/dcp/authored-sql-sources`. It runs in an isolate, so
 * nothing in it can use Node.js or timers.
 */
export { createKnownSqlSourceConnector, knownSqlSourceDefinition } from "./known-sql-source.ts";
export { decodeKnownSqlSourceSpec } from "./known-sql-spec.ts";
