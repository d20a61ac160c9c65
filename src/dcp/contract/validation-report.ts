/** The results of validating a draft, and the build that was validated. */
import { Schema } from "effect";
import { DcpValidationReport as WindowReport } from "../../contract/desktop-contract/plugins.ts";
import { IsoTimestamp } from "./fields.ts";

export const DcpValidationStatus = WindowReport.fields.status;
export type DcpValidationStatus = typeof DcpValidationStatus.Type;

/**
 * Like the record of this name in the desktop contract, but `validatedAt` must be an ISO timestamp.
 */
export const DcpValidationReport = Schema.Struct({
  ...WindowReport.fields,
  validatedAt: IsoTimestamp,
}).annotations({ identifier: "DcpValidationReport" });
export type DcpValidationReport = typeof DcpValidationReport.Type;
