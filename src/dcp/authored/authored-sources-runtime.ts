/**
 * The module that plugins import as `@halvex/dcp/authored-sources`. It runs in an isolate, so
 * nothing in it can use Node.js or timers.
 */
export { authoredSourceDefinition, createAuthoredSourceConnector } from "./authored-source.ts";
export { decodeAuthoredSourceSpec } from "./source-spec.ts";
