/** Fields that the specifications of API and SQL sources share. */
import { Schema } from "effect";

/** Also used in the names of the source's files. */
export const AuthoredSourceKey = Schema.NonEmptyString.pipe(
  Schema.pattern(/^[A-Za-z0-9][A-Za-z0-9._-]*$/),
).annotations({ identifier: "AuthoredSourceKey" });

/** Where the author found out the format of requests and answers. Not used in a run. */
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
