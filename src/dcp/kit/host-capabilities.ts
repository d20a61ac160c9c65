/**
 * What the first-party connectors ask of a host that runs them. Each capability is optional:
 * without `fetchJson` they use the kit's own, without the others they have no connection.
 */
import { Data, type Effect } from "effect";
import type { DcpHttpErrorFormatter } from "./http-error.ts";

export interface DcpHostCapabilities {
  /**
   * Gives the parsed body of a 2xx answer. The failure for any other status carries it as a
   * numeric `status`, on itself or on one of its causes.
   */
  readonly fetchJson: (request: DcpFetchJsonRequest) => Effect.Effect<unknown, unknown>;
  /** The stored settings of the organisation's connection of this kind. */
  readonly resolveConnectionConfig: (
    connection: DcpConnectionQuery,
  ) => Effect.Effect<Readonly<Record<string, string>> | null, unknown>;
  /** An access token that is sent as a bearer token. */
  readonly resolveConnectionToken: (
    connection: DcpConnectionQuery,
  ) => Effect.Effect<string | null, unknown>;
  /** Gives the report's rows, or the chart's series for the query type "chart". */
  readonly runAmplitudeReport: (report: {
    readonly orgId: string;
    readonly queryType: string;
    readonly parameters: Readonly<Record<string, unknown>>;
  }) => Effect.Effect<ReadonlyArray<Readonly<Record<string, unknown>>>, unknown>;
}

export interface DcpFetchJsonRequest {
  readonly url: string;
  readonly method?: string | undefined;
  readonly headers?: Readonly<Record<string, string>> | undefined;
  readonly body?: string | null | undefined;
  readonly formatError?: DcpHttpErrorFormatter | undefined;
}

export interface DcpConnectionQuery {
  /** The connector's id. */
  readonly kind: string;
  readonly orgId: string;
}

/** For hosts whose capabilities fail in a way that no other error names. @public */
export class DcpCapabilityError extends Data.TaggedError("DcpCapabilityError") {}
