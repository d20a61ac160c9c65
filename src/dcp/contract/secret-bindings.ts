/** The secrets that a plugin needs, where their values come from, and which ones are connected. */
import { Schema } from "effect";
import { FreeRecord, IsoTimestamp, TextTable, optional } from "./fields.ts";
import {
  DcpRunnerKind,
  DcpSecretProvider,
  DcpSecretValuePolicy,
  DcpSecretVisibility,
} from "./vocabularies.ts";

export const DcpSecretBinding = Schema.Struct({
  /** The secret's name inside the plugin. The user sees the `label`. */
  key: Schema.NonEmptyString,
  label: Schema.NonEmptyString,
  description: optional(Schema.NonEmptyString),
  scopes: Schema.Array(Schema.NonEmptyString),
  provider: DcpSecretProvider,
  visibility: DcpSecretVisibility,
  /** Only `runtime_injection` makes the secret available to a run. */
  valuePolicy: DcpSecretValuePolicy,
  required: Schema.Boolean,
  envVar: optional(Schema.NonEmptyString),
  connectionKind: optional(Schema.NonEmptyString),
})
  .annotations({ identifier: "DcpSecretBinding" })
  .pipe(
    Schema.filter(
      ({ provider, visibility }) =>
        provider !== "cloud_org_secret_store" ||
        visibility === "cloud_org" ||
        "cloud_org_secret_store bindings must use cloud_org visibility",
      { identifier: "DcpSecretBinding" },
    ),
    Schema.filter(
      ({ provider, visibility }) =>
        provider !== "desktop_secure_storage" ||
        visibility === "desktop_local_only" ||
        "desktop_secure_storage bindings must use desktop_local_only visibility",
    ),
  )
  .annotations({ identifier: "DcpSecretBinding" });
export type DcpSecretBinding = typeof DcpSecretBinding.Type;

export const DcpSecretHandle = Schema.Struct({
  secretKey: Schema.NonEmptyString,
  handle: Schema.NonEmptyString,
  provider: DcpSecretProvider,
  visibility: DcpSecretVisibility,
  version: optional(Schema.NonEmptyString),
  boundAt: IsoTimestamp,
}).annotations({ identifier: "DcpSecretHandle" });
export type DcpSecretHandle = typeof DcpSecretHandle.Type;

export const DcpConnectionBinding = Schema.Struct({
  bindingId: Schema.NonEmptyString,
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  sourceKey: optional(Schema.NonEmptyString),
  orgId: Schema.NonEmptyString,
  userId: optional(Schema.NonEmptyString),
  runner: DcpRunnerKind,
  settings: FreeRecord,
  secretHandles: Schema.Array(DcpSecretHandle),
  createdAt: IsoTimestamp,
  updatedAt: IsoTimestamp,
  revokedAt: optional(IsoTimestamp),
}).annotations({ identifier: "DcpConnectionBinding" });
export type DcpConnectionBinding = typeof DcpConnectionBinding.Type;

export const DcpSecretResolutionRequest = Schema.Struct({
  orgId: Schema.NonEmptyString,
  userId: optional(Schema.NonEmptyString),
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  runner: DcpRunnerKind,
  requestedSecretKeys: Schema.Array(Schema.NonEmptyString),
  connectionBinding: DcpConnectionBinding,
}).annotations({ identifier: "DcpSecretResolutionRequest" });
export type DcpSecretResolutionRequest = typeof DcpSecretResolutionRequest.Type;

export const DcpSecretResolutionResult = Schema.Struct({
  secrets: TextTable,
  missing: Schema.Array(Schema.NonEmptyString),
  diagnostics: optional(FreeRecord),
}).annotations({ identifier: "DcpSecretResolutionResult" });
export type DcpSecretResolutionResult = typeof DcpSecretResolutionResult.Type;
