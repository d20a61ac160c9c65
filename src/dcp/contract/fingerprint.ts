/** What a connector reports about the freshness of a result. */
import { Schema } from "effect";
import { FreeRecord, IsoTimestamp, optional } from "./fields.ts";
import { DcpFingerprintStrength } from "./vocabularies.ts";

export const DcpFingerprint = Schema.Struct({
  /** Together, these parts identify the result in a cache. */
  keyParts: Schema.Array(Schema.NonEmptyString),
  strength: DcpFingerprintStrength,
  observedAt: IsoTimestamp,
  expiresAt: optional(IsoTimestamp),
  diagnostics: optional(FreeRecord),
})
  .annotations({ identifier: "DcpFingerprint" })
  .pipe(
    Schema.filter(
      ({ strength, expiresAt }) =>
        strength !== "ttl" ||
        expiresAt !== undefined ||
        "expiresAt is required when strength is ttl",
    ),
  )
  .annotations({ identifier: "DcpFingerprint" });
export type DcpFingerprint = typeof DcpFingerprint.Type;
