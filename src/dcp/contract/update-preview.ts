/** What an update of an installed plugin would change, and which permissions it would extend. */
import { Schema } from "effect";
import { IsoTimestamp, optional } from "./fields.ts";
import { DcpSecretBinding } from "./secret-bindings.ts";
import { DcpValidationStatus } from "./validation-report.ts";
import { DcpProvenanceClass, DcpTrustTier } from "./vocabularies.ts";

/**
 * Plain fields rather than a schema, so that spreading puts them at the top level of both diffs.
 * `DcpUpdatePreview` has the same three fields again, and decoding does not compare the copies.
 */
const compared = {
  fromVersion: Schema.NonEmptyString,
  toVersion: Schema.NonEmptyString,
  comparedAt: IsoTimestamp,
};

const PathValue = Schema.Struct({ path: Schema.NonEmptyString, value: Schema.Unknown });

/**
 * Both values can be anything, including objects and null, so a reader must narrow them before
 * use.
 */
const FieldChange = Schema.Struct({
  field: Schema.NonEmptyString,
  from: Schema.Unknown,
  to: Schema.Unknown,
});

/**
 * The old set of names is `removed` plus `unchanged`, the new one `added` plus `unchanged`. There
 * is no list of modified names, so a host that changes from `a.test` to `b.test` is one removal
 * and one addition.
 */
const NameChanges = Schema.Struct({
  added: Schema.Array(Schema.String),
  removed: Schema.Array(Schema.String),
  unchanged: Schema.Array(Schema.String),
});

/**
 * Breaking changes are flagged for a field, for its input schema and for the whole diff. Decoding
 * does not derive one flag from another. `from` and `to` of a field can be left out, since an
 * added field has no old value and a removed one has no new value.
 */
export const DcpSchemaDiff = Schema.Struct({
  ...compared,
  manifestChanges: Schema.Struct({
    added: Schema.Array(PathValue),
    removed: Schema.Array(PathValue),
    modified: Schema.Array(
      Schema.Struct({ path: Schema.NonEmptyString, from: Schema.Unknown, to: Schema.Unknown }),
    ),
  }),
  sourceChanges: Schema.Struct({
    added: Schema.Array(Schema.String),
    removed: Schema.Array(Schema.String),
    modified: Schema.Array(
      Schema.Struct({ sourceKey: Schema.NonEmptyString, changes: Schema.Array(FieldChange) }),
    ),
  }),
  inputSchemaChanges: Schema.Struct({
    added: Schema.Array(Schema.String),
    removed: Schema.Array(Schema.String),
    modified: Schema.Array(
      Schema.Struct({
        inputSchemaKey: Schema.NonEmptyString,
        breaking: Schema.Boolean,
        changes: Schema.Array(
          Schema.Struct({
            field: Schema.NonEmptyString,
            changeType: Schema.Literal("added", "removed", "modified"),
            breaking: Schema.Boolean,
            from: optional(Schema.Unknown),
            to: optional(Schema.Unknown),
          }),
        ),
      }),
    ),
  }),
  breakingChanges: Schema.Boolean,
  breakingChangeDetails: Schema.Array(Schema.String),
}).annotations({ identifier: "DcpSchemaDiff" });
export type DcpSchemaDiff = typeof DcpSchemaDiff.Type;

/**
 * `elevated` and `relaxed` are stored, not computed here. By `trustTierRank`, a change from
 * `local_user_trusted` (0) to `cloud_reviewed` (2) is a rise; the order of the literals in
 * `DcpTrustTier` is not the ranking. `approvalReason` can be absent even if `requiresApproval` is
 * true.
 */
export const DcpPermissionDiff = Schema.Struct({
  ...compared,
  trustTier: Schema.Struct({ from: DcpTrustTier, to: DcpTrustTier, elevated: Schema.Boolean }),
  sandboxRequired: Schema.Struct({
    from: Schema.Boolean,
    to: Schema.Boolean,
    relaxed: Schema.Boolean,
  }),
  secretScopes: NameChanges,
  networkHosts: NameChanges,
  secretBindings: Schema.Struct({
    added: Schema.Array(DcpSecretBinding),
    removed: Schema.Array(DcpSecretBinding),
    modified: Schema.Array(
      Schema.Struct({ key: Schema.NonEmptyString, changes: Schema.Array(FieldChange) }),
    ),
  }),
  requiresApproval: Schema.Boolean,
  approvalReason: optional(Schema.NonEmptyString),
}).annotations({ identifier: "DcpPermissionDiff" });
export type DcpPermissionDiff = typeof DcpPermissionDiff.Type;

/** The toolkit's own record. The desktop contract has a less strict record of the same name. */
export const DcpUpdatePreview = Schema.Struct({
  pluginId: Schema.NonEmptyString,
  fromVersion: Schema.NonEmptyString,
  toVersion: Schema.NonEmptyString,
  /** Must be sent with the request that installs the update. */
  previewToken: Schema.NonEmptyString,
  comparedAt: IsoTimestamp,
  provenanceClass: DcpProvenanceClass,
  validationStatus: DcpValidationStatus,
  provenanceVerified: Schema.Boolean,
  deprecated: Schema.Boolean,
  pinnedVersion: optional(Schema.NonEmptyString),
  policyAllowed: Schema.Boolean,
  policyReasons: Schema.Array(
    Schema.Struct({ code: Schema.NonEmptyString, message: Schema.NonEmptyString }),
  ),
  schemaDiff: DcpSchemaDiff,
  permissionDiff: DcpPermissionDiff,
  requiresConfirmation: Schema.Boolean,
  blocked: Schema.Boolean,
}).annotations({ identifier: "DcpUpdatePreview" });
/**
 * The type guarantees the shape, not that the flags agree: `blocked`, `policyAllowed` and
 * `permissionDiff.requiresApproval` are decoded independently, so whoever builds a preview must
 * keep them consistent.
 */
export type DcpUpdatePreview = typeof DcpUpdatePreview.Type;
