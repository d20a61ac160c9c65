/** The parts of Sentry that we use. Importing only this file keeps the others out of the bundle. */
export {
  addBreadcrumb,
  captureException,
  captureMessage,
  consoleLoggingIntegration,
  flush,
  getClient,
  getGlobalScope,
  getOtlpTracesEndpoint,
  init,
  onUnhandledRejectionIntegration,
  openTelemetryIntegration,
  rewriteFramesIntegration,
} from "@sentry/node";
