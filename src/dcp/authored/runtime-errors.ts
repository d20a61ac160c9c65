/**
 * The errors that authored sources throw themselves. Errors of the host are passed on unchanged.
 */
import { Data } from "effect";

export class DcpAuthoredRuntimeError extends Data.TaggedError("DcpAuthoredRuntimeError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

export class DcpAuthoredSqlRuntimeError extends Data.TaggedError("DcpAuthoredSqlRuntimeError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}
