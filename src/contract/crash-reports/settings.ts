/**
 * Says what data crash reports may contain, for all processes. It has only plain values, because it
 * is read before other modules load.
 */
import { buildSettings } from "../build-settings.ts";

export const { crashReportDsn } = buildSettings;

export const crashReportTracesSampleRate = 0.1;

export const crashReportDataCollection = {
  userInfo: true,
  cookies: false,
  httpHeaders: false,
  httpBodies: [],
  urlQueryParams: false,
  graphQL: { document: false, variables: false },
  genAI: { inputs: false, outputs: false },
  databaseQueryData: false,
  queues: false,
  stackFrameVariables: false,
  frameContextLines: 5,
};
