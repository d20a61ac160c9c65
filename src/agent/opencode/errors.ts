/** The errors of finding OpenCode's executable, starting its server and opening a session. */
import { Schema } from "effect";

const fields = { message: Schema.String };

export class OpencodeBinaryMissingError extends Schema.TaggedError<OpencodeBinaryMissingError>()(
  "OpencodeBinaryMissingError",
  fields,
) {}

export class OpencodeBinaryInstallError extends Schema.TaggedError<OpencodeBinaryInstallError>()(
  "OpencodeBinaryInstallError",
  fields,
) {}

export class OpencodeArtifactMissingError extends Schema.TaggedError<OpencodeArtifactMissingError>()(
  "OpencodeArtifactMissingError",
  fields,
) {}

export class OpencodePortAllocationError extends Schema.TaggedError<OpencodePortAllocationError>()(
  "OpencodePortAllocationError",
  fields,
) {}

export class OpencodeServerStartupError extends Schema.TaggedError<OpencodeServerStartupError>()(
  "OpencodeServerStartupError",
  { ...fields, hasExited: Schema.optional(Schema.Boolean) },
) {}

/** Its message is for the user. */
export class OpencodeFolderRefusedError extends Schema.TaggedError<OpencodeFolderRefusedError>()(
  "OpencodeFolderRefusedError",
  fields,
) {}

/** Its message is for the user. */
export class OpencodeFileRefusedError extends Schema.TaggedError<OpencodeFileRefusedError>()(
  "OpencodeFileRefusedError",
  fields,
) {}

export class OpencodeSessionCreateError extends Schema.TaggedError<OpencodeSessionCreateError>()(
  "OpencodeSessionCreateError",
  fields,
) {}
