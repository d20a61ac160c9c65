/** All that a validation found in one draft, and the build that it looked at. */
import { Schema } from "effect";
import { IsoTimestamp, NonNegativeInteger, optional } from "./fields.ts";

export const DcpValidationStatus = Schema.Literal("passed", "failed", "warning");
export type DcpValidationStatus = typeof DcpValidationStatus.Type;

/** The toolkit's own record. The desktop contract has a looser one of this name, for the window. */
export const DcpValidationCheck = Schema.Struct({
  checkId: Schema.NonEmptyString,
  name: Schema.NonEmptyString,
  status: Schema.Literal("passed", "failed", "warning", "skipped"),
  message: optional(Schema.NonEmptyString),
  details: optional(Schema.Unknown),
}).annotations({ identifier: "DcpValidationCheck" });
export type DcpValidationCheck = typeof DcpValidationCheck.Type;

/** The toolkit's own record. The desktop contract has a looser one of this name, for the window. */
export const DcpValidationReport = Schema.Struct({
  /** Digest of the report's JSON text without this member. */
  reportId: Schema.NonEmptyString,
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  validatedAt: IsoTimestamp,
  status: DcpValidationStatus,
  checks: Schema.Array(DcpValidationCheck),
  schemaValidation: Schema.Struct({
    manifestValid: Schema.Boolean,
    inputSchemasValid: Schema.Boolean,
    errors: Schema.Array(
      Schema.Struct({ path: Schema.NonEmptyString, message: Schema.NonEmptyString }),
    ),
  }),
  testResults: optional(
    Schema.Struct({
      totalTests: NonNegativeInteger,
      passed: NonNegativeInteger,
      failed: NonNegativeInteger,
      skipped: NonNegativeInteger,
      coverage: optional(
        Schema.Struct({
          lines: Schema.Number,
          functions: Schema.Number,
          branches: Schema.Number,
        }),
      ),
    }),
  ),
  securityChecks: Schema.Struct({
    /** True means that no leak was found. */
    secretLeakage: Schema.Boolean,
    sandboxCompliance: Schema.Boolean,
    networkHostsValid: Schema.Boolean,
    issues: Schema.Array(
      Schema.Struct({
        severity: Schema.Literal("error", "warning", "info"),
        message: Schema.NonEmptyString,
        location: optional(Schema.NonEmptyString),
      }),
    ),
  }),
  permissions: Schema.Struct({
    networkHosts: Schema.Array(Schema.String),
    secretScopes: Schema.Array(Schema.String),
    fileAccess: Schema.Boolean,
    processAccess: Schema.Boolean,
  }),
  artifact: optional(
    Schema.Struct({
      artifactVersion: Schema.NonEmptyString,
      manifestSha256: Schema.NonEmptyString,
      sourceSha256: Schema.NonEmptyString,
      entrypointSha256: Schema.NonEmptyString,
    }),
  ),
}).annotations({ identifier: "DcpValidationReport" });
export type DcpValidationReport = typeof DcpValidationReport.Type;
