/** The error of all first-party connectors. Names the connector, the phase and the cause. */
import { Data } from "effect";
import { errorMessage } from "../../base/error-cause.ts";

export type DcpSourcePhase =
  | "normalize"
  | "fingerprint"
  | "execute"
  | "inferSchema"
  | "browseOptions";

export class DcpSourceError extends Data.TaggedError("DcpSourceError")<{
  readonly phase: DcpSourcePhase;
  readonly connectorId: string;
  readonly message: string;
  readonly cause: unknown;
}> {}

/** Returns a function that wraps any error in a `DcpSourceError`, for `Effect.mapError`. */
export function dcpSourceErrorFor(
  phase: DcpSourcePhase,
  connectorId: string,
): (failure: unknown) => DcpSourceError {
  return (cause) =>
    new DcpSourceError({
      phase,
      connectorId,
      message: errorMessage(cause),
      cause,
    });
}
