/**
 * What the first-party connectors can use from their host. Each capability is optional. Without
 * `fetchJson`, the connectors use the kit's own HTTP call. Without the others, they cannot use the
 * organisation's connections.
 */
import { Data, type Effect } from "effect";
import type { DcpHttpErrorFormatter } from "./http-error.ts";

export interface DcpHostCapabilities {
  /**
   * Returns the parsed body of a 2xx answer. For any other status, the error or one of its causes
   * must have the status as a number in `status`.
   */
  readonly fetchJson: (request: DcpFetchJsonRequest) => Effect.Effect<unknown, unknown>;
  /** Returns the stored settings of the organisation's connection of this kind. */
  readonly resolveConnectionConfig: (
    connection: DcpConnectionQuery,
  ) => Effect.Effect<Readonly<Record<string, string>> | null, unknown>;
  /** Returns the connection's access token, which is sent as a bearer token. */
  readonly resolveConnectionToken: (
    connection: DcpConnectionQuery,
  ) => Effect.Effect<string | null, unknown>;
  /** Returns the report's rows, or the chart's series for the query type "chart". */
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

/** The error for a failed capability of a host, if no other error fits. @public */
export class DcpCapabilityError extends Data.TaggedError("DcpCapabilityError") {}
