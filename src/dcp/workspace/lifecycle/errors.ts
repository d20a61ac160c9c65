/**
 * The errors of a plugin workspace and of operations on its plugins, and which of them the audit
 * file names.
 */
import { Schema } from "effect";

const message = Schema.String;
const pluginId = Schema.String;
const cause = Schema.Defect;

export class InvalidPluginIdError extends Schema.TaggedError<InvalidPluginIdError>()(
  "InvalidPluginIdError",
  { message, pluginId },
) {}

export class WorkspaceDirectoryCreateError extends Schema.TaggedError<WorkspaceDirectoryCreateError>()(
  "WorkspaceDirectoryCreateError",
  { message, cause },
) {}

export class WorkspaceFileReadError extends Schema.TaggedError<WorkspaceFileReadError>()(
  "WorkspaceFileReadError",
  { message, cause },
) {}

/** Also used if a lock cannot be taken. */
export class WorkspaceFileWriteError extends Schema.TaggedError<WorkspaceFileWriteError>()(
  "WorkspaceFileWriteError",
  { message, cause },
) {}

/** The content of a file, an audit event, a bundle or a snapshot is invalid. */
export class WorkspaceFileParseError extends Schema.TaggedError<WorkspaceFileParseError>()(
  "WorkspaceFileParseError",
  { message, cause },
) {}

export class PluginAlreadyExistsError extends Schema.TaggedError<PluginAlreadyExistsError>()(
  "PluginAlreadyExistsError",
  { message, pluginId },
) {}

export class PluginNotFoundError extends Schema.TaggedError<PluginNotFoundError>()(
  "PluginNotFoundError",
  { message, pluginId },
) {}

export class PluginBuildArtifactError extends Schema.TaggedError<PluginBuildArtifactError>()(
  "PluginBuildArtifactError",
  { message, cause: Schema.optional(cause) },
) {}

export class PluginCopyError extends Schema.TaggedError<PluginCopyError>()("PluginCopyError", {
  message,
  cause,
}) {}

export class PluginRemoveError extends Schema.TaggedError<PluginRemoveError>()(
  "PluginRemoveError",
  { message, cause },
) {}

export class DcpPluginPinnedError extends Schema.TaggedError<DcpPluginPinnedError>()(
  "DcpPluginPinnedError",
  { message, pluginId, pinnedVersion: Schema.String, targetVersion: Schema.String },
) {}

/**
 * The caller has not shown the current preview, or the user has not confirmed its risky changes.
 * `previewToken` is the token of the current preview.
 */
export class DcpPluginUpdateConfirmationRequiredError extends Schema.TaggedError<DcpPluginUpdateConfirmationRequiredError>()(
  "DcpPluginUpdateConfirmationRequiredError",
  { message, pluginId, previewToken: Schema.String },
) {}

/** A change failed, and the previous files could not be restored either. */
export class DcpPluginAtomicRecoveryError extends Schema.TaggedError<DcpPluginAtomicRecoveryError>()(
  "DcpPluginAtomicRecoveryError",
  { message, pluginId, operationCause: cause, recoveryCause: cause },
) {}

export class DcpPluginConcurrentOperationError extends Schema.TaggedError<DcpPluginConcurrentOperationError>()(
  "DcpPluginConcurrentOperationError",
  { message, pluginId },
) {}

export class DcpPluginStaleOperationError extends Schema.TaggedError<DcpPluginStaleOperationError>()(
  "DcpPluginStaleOperationError",
  { message, pluginId, expectedVersion: Schema.String, actualVersion: Schema.String },
) {}

export class DcpPluginDeprecatedTargetError extends Schema.TaggedError<DcpPluginDeprecatedTargetError>()(
  "DcpPluginDeprecatedTargetError",
  { message, pluginId, targetVersion: Schema.String },
) {}

export class DcpPluginUpdateBlockedError extends Schema.TaggedError<DcpPluginUpdateBlockedError>()(
  "DcpPluginUpdateBlockedError",
  {
    message,
    pluginId,
    reasons: Schema.Array(Schema.Struct({ code: Schema.String, message: Schema.String })),
  },
) {}

export class DcpPluginRollbackUnavailableError extends Schema.TaggedError<DcpPluginRollbackUnavailableError>()(
  "DcpPluginRollbackUnavailableError",
  { message, pluginId, targetVersion: Schema.optional(Schema.String) },
) {}

/** Returns the name of an error for the audit file. */
export function lifecycleErrorClass(error: unknown): string {
  const tag = typeof error === "object" && error !== null && "_tag" in error && error._tag;
  return typeof tag === "string" && NAMED_IN_AUDIT.has(tag) ? tag : "UnknownError";
}

const NAMED_IN_AUDIT = new Set([
  "InvalidPluginIdError",
  "WorkspaceDirectoryCreateError",
  "WorkspaceFileReadError",
  "WorkspaceFileWriteError",
  "WorkspaceFileParseError",
  "PluginAlreadyExistsError",
  "PluginNotFoundError",
  "PluginBuildArtifactError",
  "PluginCopyError",
  "PluginRemoveError",
  "DcpPluginInstallPolicyError",
  "DcpPluginAtomicRecoveryError",
  "DcpPluginConcurrentOperationError",
  "DcpPluginDeprecatedTargetError",
  "DcpPluginPinnedError",
  "DcpPluginRollbackUnavailableError",
  "DcpPluginStaleOperationError",
  "DcpPluginUpdateBlockedError",
  "DcpPluginUpdateConfirmationRequiredError",
]);
