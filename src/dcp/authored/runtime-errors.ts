/** What the runtimes of authored sources raise themselves. Failures of the host pass them unchanged. */
import { Data } from "effect";

export class DcpAuthoredRuntimeError extends Data.TaggedError("DcpAuthoredRuntimeError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

export class DcpAuthoredSqlRuntimeError extends Data.TaggedError("DcpAuthoredSqlRuntimeError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}
