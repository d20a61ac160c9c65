/** All that a validation found in one draft, and the build that it looked at. */
import { Schema } from "effect";
import { DcpValidationReport as WindowReport } from "../../contract/desktop-contract/plugins.ts";
import { IsoTimestamp } from "./fields.ts";

export const DcpValidationStatus = WindowReport.fields.status;
export type DcpValidationStatus = typeof DcpValidationStatus.Type;

/** The window's record, with a date that other tools can read. */
export const DcpValidationReport = Schema.Struct({
  ...WindowReport.fields,
  validatedAt: IsoTimestamp,
}).annotations({ identifier: "DcpValidationReport" });
export type DcpValidationReport = typeof DcpValidationReport.Type;
