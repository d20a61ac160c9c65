/** Fields that the specifications of API and SQL sources share. */
import { Schema } from "effect";

/** It also names the files of the source. */
export const AuthoredSourceKey = Schema.NonEmptyString.pipe(
  Schema.pattern(/^[A-Za-z0-9][A-Za-z0-9._-]*$/),
).annotations({ identifier: "AuthoredSourceKey" });

/** Where the author learnt the shape of requests and answers. Nothing reads it in a run. */
export const DcpAuthoredContractEvidence = Schema.Union(
  Schema.Struct({
    type: Schema.Literal("official_docs"),
    url: Schema.NonEmptyString,
    verifiedAt: Schema.NonEmptyString,
  }),
  Schema.Struct({
    type: Schema.Literal("captured_fixture"),
    command: Schema.NonEmptyString,
    capturedAt: Schema.NonEmptyString,
  }),
).annotations({ identifier: "DcpAuthoredContractEvidence" });
export type DcpAuthoredContractEvidence = typeof DcpAuthoredContractEvidence.Type;
