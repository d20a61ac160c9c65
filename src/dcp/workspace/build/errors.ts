/** What a build can fail with, besides the failures of its files. */
import { Schema } from "effect";

export class DcpPluginEntrypointNotFoundError extends Schema.TaggedError<DcpPluginEntrypointNotFoundError>()(
  "DcpPluginEntrypointNotFoundError",
  { message: Schema.String },
) {}

export class DcpPluginBuildError extends Schema.TaggedError<DcpPluginBuildError>()(
  "DcpPluginBuildError",
  { message: Schema.String, cause: Schema.Defect },
) {}

/** The bundler itself is missing or does not run; the plugin may be fine. */
export class DcpPluginBuildToolUnavailableError extends Schema.TaggedError<DcpPluginBuildToolUnavailableError>()(
  "DcpPluginBuildToolUnavailableError",
  {
    message: Schema.String,
    reason: Schema.Literal("AssetRealizationFailed", "ExecutableNotFound", "ExecutableNotRunnable"),
    executable: Schema.optional(Schema.String),
    cause: Schema.Defect,
  },
) {}
