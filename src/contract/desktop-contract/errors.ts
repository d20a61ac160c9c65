/** Failures that reach the window over the RPC port: a reason to act on, never a path or a driver's text. */
import { Schema } from "effect";

export class DesktopFileError extends Schema.TaggedError<DesktopFileError>()("DesktopFileError", {
  reason: Schema.Literal(
    "NotAFile",
    "TooLarge",
    "PathTraversal",
    "ReadFailed",
    "Unzip",
    "UnresolvedPath",
  ),
  message: Schema.String,
}) {}

export class DesktopStateError extends Schema.TaggedError<DesktopStateError>()(
  "DesktopStateError",
  { message: Schema.String },
) {}

export class DcpError extends Schema.TaggedError<DcpError>()("DcpError", {
  reason: Schema.Literal(
    "NotFound",
    "BuildFailed",
    "InstallFailed",
    "SecretError",
    "PermissionError",
    "Failed",
  ),
  message: Schema.String,
}) {}

/** The warehouse refused the user's sign-in. The warehouse process answers this record too. */
export class QueryAuthError extends Schema.TaggedError<QueryAuthError>()("QueryAuthError", {
  message: Schema.String,
}) {}

/** The warehouse process answers this record too. */
export class QueryFailed extends Schema.TaggedError<QueryFailed>()("QueryFailed", {
  message: Schema.String,
  /** The name of the driver's error class. */
  sdkErrorName: Schema.optional(Schema.String),
}) {}
