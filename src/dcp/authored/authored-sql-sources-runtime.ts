/**
 * What plugins import as `@halvex/dcp/authored-sql-sources`. It runs where nothing of Node exists,
 * and the platform offers no timers, so nothing here may need them.
 */
export { createKnownSqlSourceConnector, knownSqlSourceDefinition } from "./known-sql-source.ts";
export { decodeKnownSqlSourceSpec } from "./known-sql-spec.ts";
