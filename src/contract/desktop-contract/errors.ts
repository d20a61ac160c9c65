/**
 * The errors that the window gets over its RPC port. Their messages contain no paths, and no text
 * from a warehouse's driver.
 */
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

/**
 * The warehouse refused the user's sign-in. The warehouse process also sends this error to the main
 * process, with the driver's text.
 */
export class QueryAuthError extends Schema.TaggedError<QueryAuthError>()("QueryAuthError", {
  message: Schema.String,
}) {}

/**
 * A request to a warehouse failed. The warehouse process also sends this error to the main process,
 * with the driver's text.
 */
export class QueryFailed extends Schema.TaggedError<QueryFailed>()("QueryFailed", {
  message: Schema.String,
  /** The name of the driver's error class. */
  sdkErrorName: Schema.optional(Schema.String),
}) {}
