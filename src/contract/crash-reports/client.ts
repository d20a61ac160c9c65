/** What we use of the crash reports' client. Loaded through this list, a bundle holds no more of it than that. */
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
