/** What a crash report of any of our processes may carry. Plain values, read before anything loads. */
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
