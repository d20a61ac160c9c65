/**
 * What plugins import as `@halvex/dcp/authored-sources`. It runs where nothing of Node exists,
 * and the platform offers no timers, so nothing here may need them.
 */
export { authoredSourceDefinition, createAuthoredSourceConnector } from "./authored-source.ts";
export { decodeAuthoredSourceSpec } from "./source-spec.ts";
