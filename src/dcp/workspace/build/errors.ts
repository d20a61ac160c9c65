/** The errors of a build, except those of reading and writing the plugin's files. */
import { Schema } from "effect";

export class DcpPluginEntrypointNotFoundError extends Schema.TaggedError<DcpPluginEntrypointNotFoundError>()(
  "DcpPluginEntrypointNotFoundError",
  { message: Schema.String },
) {}

export class DcpPluginBuildError extends Schema.TaggedError<DcpPluginBuildError>()(
  "DcpPluginBuildError",
  { message: Schema.String, cause: Schema.Defect },
) {}

/** The bundler is missing or cannot be started. This is no fault of the plugin. */
export class DcpPluginBuildToolUnavailableError extends Schema.TaggedError<DcpPluginBuildToolUnavailableError>()(
  "DcpPluginBuildToolUnavailableError",
  {
    message: Schema.String,
    reason: Schema.Literal("AssetRealizationFailed", "ExecutableNotFound", "ExecutableNotRunnable"),
    executable: Schema.optional(Schema.String),
    cause: Schema.Defect,
  },
) {}
