/** Records for building, checking, installing, listing and running connector plugins. */
import { Schema } from "effect";
import {
  NonEmptyString,
  NonNegativeInt,
  OptionalAny,
  OptionalBoolean,
  OptionalText,
  OptionalTextList,
  StringList,
  TextList,
} from "./fields.ts";

const AnyList = Schema.Array(Schema.Unknown);
const OptionalCount = Schema.optional(NonNegativeInt);
const CheckStatus = Schema.Literal("passed", "failed", "warning", "skipped");

// ---- build and validation ----------------------------------------------------------------------

export const DcpBuildPluginInputSchema = Schema.Struct({ pluginPath: NonEmptyString });

export const DcpPluginBuildResultSchema = Schema.Struct({
  ok: Schema.Literal(true),
  pluginId: NonEmptyString,
  pluginVersion: NonEmptyString,
  artifactVersion: NonEmptyString,
  entryPoint: NonEmptyString,
  outputFile: NonEmptyString,
  metafile: NonEmptyString,
  artifactMetadata: NonEmptyString,
  warnings: StringList,
});

export const DcpValidatePluginInputSchema = Schema.Struct({
  pluginId: NonEmptyString,
  pluginPath: NonEmptyString,
});

export const DcpValidationCheck = Schema.Struct({
  checkId: NonEmptyString,
  name: NonEmptyString,
  status: CheckStatus,
  message: OptionalText,
  details: OptionalAny,
});

export const DcpValidationReport = Schema.Struct({
  /** The digest of the report's JSON text without this field. */
  reportId: NonEmptyString,
  pluginId: NonEmptyString,
  pluginVersion: NonEmptyString,
  validatedAt: NonEmptyString,
  status: Schema.Literal("passed", "failed", "warning"),
  checks: Schema.Array(DcpValidationCheck),
  schemaValidation: Schema.Struct({
    manifestValid: Schema.Boolean,
    inputSchemasValid: Schema.Boolean,
    errors: Schema.Array(Schema.Struct({ path: NonEmptyString, message: NonEmptyString })),
  }),
  testResults: Schema.optional(
    Schema.Struct({
      totalTests: NonNegativeInt,
      passed: NonNegativeInt,
      failed: NonNegativeInt,
      skipped: NonNegativeInt,
      coverage: Schema.optional(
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
        message: NonEmptyString,
        location: OptionalText,
      }),
    ),
  }),
  permissions: Schema.Struct({
    networkHosts: StringList,
    secretScopes: StringList,
    fileAccess: Schema.Boolean,
    processAccess: Schema.Boolean,
  }),
  artifact: Schema.optional(
    Schema.Struct({
      artifactVersion: NonEmptyString,
      manifestSha256: NonEmptyString,
      sourceSha256: NonEmptyString,
      entrypointSha256: NonEmptyString,
    }),
  ),
});

export const DcpPluginTestRunSchema = Schema.Struct({
  ok: Schema.Boolean,
  pluginId: NonEmptyString,
  pluginPath: NonEmptyString,
  testedAt: NonEmptyString,
  diagnostics: Schema.Array(
    Schema.Struct({
      checkId: NonEmptyString,
      status: CheckStatus,
      message: NonEmptyString,
      details: OptionalAny,
    }),
  ),
  hitlRequirements: Schema.Array(
    Schema.Struct({
      type: Schema.Literal("environment", "oauth_connection", "secret_binding"),
      key: NonEmptyString,
      label: NonEmptyString,
      required: Schema.Boolean,
      sourceKeys: TextList,
    }),
  ),
  sources: Schema.Array(
    Schema.Struct({
      sourceKey: NonEmptyString,
      label: NonEmptyString,
      fixturePath: OptionalText,
      rowCount: OptionalCount,
      sampleRows: Schema.optional(AnyList),
      observedFields: OptionalTextList,
      declaredFields: OptionalTextList,
    }),
  ),
});

export const DcpValidatePluginResultSchema = Schema.Struct({
  ok: Schema.Boolean,
  report: DcpValidationReport,
  testRun: DcpPluginTestRunSchema,
});

// ---- installation and lifecycle ----------------------------------------------------------------

export const DcpInstallPluginInputSchema = Schema.Struct({
  pluginId: NonEmptyString,
  expectedCurrentVersion: OptionalText,
  previewToken: OptionalText,
  confirmRiskyChanges: OptionalBoolean,
});

export const DcpInstallPluginResultSchema = Schema.Struct({
  ok: Schema.Literal(true),
  pluginId: NonEmptyString,
  pluginVersion: NonEmptyString,
  registryPath: NonEmptyString,
  installedAt: NonEmptyString,
});

export const DcpPreviewPluginUpdateInputSchema = Schema.Struct({ pluginId: NonEmptyString });

/** An update preview as the window gets it. The full one is in `dcp/contract/update-preview.ts`. */
export const DcpUpdatePreview = Schema.Struct({
  pluginId: NonEmptyString,
  fromVersion: NonEmptyString,
  toVersion: NonEmptyString,
  previewToken: NonEmptyString,
  comparedAt: NonEmptyString,
  provenanceClass: NonEmptyString,
  validationStatus: NonEmptyString,
  provenanceVerified: Schema.Boolean,
  deprecated: Schema.Boolean,
  pinnedVersion: OptionalText,
  policyAllowed: Schema.Boolean,
  policyReasons: Schema.Array(Schema.Struct({ code: NonEmptyString, message: NonEmptyString })),
  schemaDiff: Schema.Unknown,
  permissionDiff: Schema.Unknown,
  requiresConfirmation: Schema.Boolean,
  blocked: Schema.Boolean,
});

export const DcpUninstallPluginInputSchema = Schema.Struct({ pluginId: NonEmptyString });

export const DcpUninstallPluginResultSchema = Schema.Struct({
  ok: Schema.Literal(true),
  pluginId: NonEmptyString,
  pluginVersion: NonEmptyString,
  removedAt: NonEmptyString,
});

export const DcpDeleteDraftPluginInputSchema = Schema.Struct({ pluginId: NonEmptyString });

export const DcpDeleteDraftPluginResultSchema = Schema.Struct({
  ok: Schema.Literal(true),
  pluginId: NonEmptyString,
  deletedAt: NonEmptyString,
});

export const DcpSetPluginPinnedInputSchema = Schema.Struct({
  pluginId: NonEmptyString,
  pinned: Schema.Boolean,
});

export const DcpSetPluginEnabledInputSchema = Schema.Struct({
  pluginId: NonEmptyString,
  enabled: Schema.Boolean,
});

export const DcpRollbackPluginInputSchema = Schema.Struct({
  pluginId: NonEmptyString,
  version: NonEmptyString,
  reason: NonEmptyString,
});

export const DcpPluginLifecycleResultSchema = Schema.Struct({
  ok: Schema.Literal(true),
  pluginId: NonEmptyString,
  pluginVersion: NonEmptyString,
  enabled: Schema.Boolean,
  pinnedVersion: OptionalText,
});

// ---- listing -----------------------------------------------------------------------------------

export const DcpGetPluginDefinitionInputSchema = Schema.Struct({
  pluginId: NonEmptyString,
  pluginPath: OptionalText,
});

export const DcpPluginDefinitionSchema = Schema.Struct({
  pluginId: NonEmptyString,
  pluginPath: NonEmptyString,
  manifestPath: OptionalText,
  manifestJson: Schema.optional(Schema.String),
  sourcePath: OptionalText,
  sourceCode: Schema.optional(Schema.String),
});

export const DcpPluginVisibilityStatusSchema = Schema.Literal("draft", "installed");

export const DcpPluginSecretBindingSchema = Schema.Struct({
  key: NonEmptyString,
  label: NonEmptyString,
  description: OptionalText,
  scopes: TextList,
  provider: NonEmptyString,
  visibility: NonEmptyString,
  valuePolicy: NonEmptyString,
  required: Schema.Boolean,
  envVar: OptionalText,
  connectionKind: OptionalText,
});

export const DcpPluginSummarySchema = Schema.Struct({
  pluginId: NonEmptyString,
  label: NonEmptyString,
  currentVersion: NonEmptyString,
  visibilityStatus: DcpPluginVisibilityStatusSchema,
  lifecycleStatus: OptionalText,
  enabled: OptionalBoolean,
  pinnedVersion: OptionalText,
  availableUpdateVersion: OptionalText,
  rollbackTargets: OptionalTextList,
  origin: OptionalText,
  provenanceClass: Schema.optional(
    Schema.Literal("first_party_bundled", "locally_generated", "org_published", "cloud_runnable"),
  ),
  trustTier: Schema.optional(
    Schema.Literal("first_party", "local_user_trusted", "org_admin_trusted", "cloud_reviewed"),
  ),
  workspaceRoot: NonEmptyString,
  path: NonEmptyString,
  relativePath: OptionalText,
  manifestPath: OptionalText,
  validationStatus: OptionalText,
  updatedAt: OptionalText,
  installedAt: OptionalText,
  sourceCount: NonNegativeInt,
  networkHosts: TextList,
  secretScopes: TextList,
  secretBindings: Schema.optional(Schema.Array(DcpPluginSecretBindingSchema)),
  built: Schema.Boolean,
  buildOutputPath: OptionalText,
  hasSourceEntrypoint: Schema.Boolean,
  sourceEntrypointPath: OptionalText,
  indexed: Schema.Boolean,
});

export const DcpPluginListSchema = Schema.Struct({
  workspaceRoots: TextList,
  drafts: Schema.Array(DcpPluginSummarySchema),
  installed: Schema.Array(DcpPluginSummarySchema),
});

// ---- runs --------------------------------------------------------------------------------------

export const DcpExecutePluginInSandboxInputSchema = Schema.Struct({
  pluginId: NonEmptyString,
  pluginVersion: NonEmptyString,
  orgId: NonEmptyString,
  userId: OptionalText,
  pluginPath: OptionalText,
  spec: Schema.Unknown,
});

/** The fields that every result has. The window also gets the other fields, unchanged. */
export const DcpExecutePluginInSandboxResultSchema = Schema.Struct({
  result: Schema.Unknown,
  violations: AnyList,
  auditEvents: AnyList,
  executionTimeMs: Schema.Number,
});

export const DcpExecuteLocalNodeInputSchema = Schema.Struct({
  nodeId: NonEmptyString,
  versionId: NonEmptyString,
  nodeRunId: NonEmptyString,
  storageUri: NonEmptyString,
  orgId: NonEmptyString,
  userId: OptionalText,
  spec: Schema.Unknown,
});

export const DcpExecuteLocalNodeResultSchema = Schema.Struct({
  ok: Schema.Literal(true),
  nodeRunId: NonEmptyString,
  rowCount: NonNegativeInt,
  byteSize: NonNegativeInt,
  storageUri: NonEmptyString,
  fields: Schema.Array(Schema.Struct({ name: NonEmptyString, dataTypeID: Schema.Number })),
});
