/**
 * The errors of authored sources, which are described in JSON and not written as code. Errors of
 * the host are passed on unchanged.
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
