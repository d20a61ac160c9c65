/**
 * The interface of all connectors, and the context that a runtime passes to them. For each run, the
 * runtime calls `normalizeInput`, `render`, `fingerprint` and `execute`, in this order and with the
 * same context.
 */
import type { Effect, Schema } from "effect";
import type { DcpConnectorManifest } from "../contract/connector-manifest.ts";
import type { DcpExecutionResult } from "../contract/execution.ts";
import type { DcpFingerprint } from "../contract/fingerprint.ts";
import type {
  DcpLocalSqlTransportRequest,
  DcpLocalSqlTransportResult,
} from "../contract/local-sql-transport.ts";
import type {
  DcpPermissionCheckRequest,
  DcpPermissionCheckResult,
  DcpPluginPermissions,
} from "../contract/permissions.ts";
import type { DcpSourceDefinition, DcpTabularSchema } from "../contract/source-definition.ts";
import type { DcpRunnerKind, DcpTrustTier } from "../contract/vocabularies.ts";
import type { DcpHostFetchRequest } from "../host-fetch/requests.ts";
import type { DcpSecretReferenceSet } from "../host-fetch/secret-references.ts";
import type { DcpHostCapabilities } from "./host-capabilities.ts";
import type { DcpHttpErrorFormatter } from "./http-error.ts";
import type { DcpLookupOption } from "./input-form.ts";
import type { DcpSecretResolver } from "./secret-resolver.ts";

/**
 * The operations are declared as methods, because TypeScript then accepts a connector that needs
 * only a part of the context, or a narrower input.
 */
export interface DcpConnector<Normalized = any> {
  readonly manifest: DcpConnectorManifest;
  /** Keyed by the `inputSchemaKey` of the sources. Without a schema, input is passed on as is. */
  readonly inputSchemas: Readonly<Record<string, Schema.Schema.AnyNoContext>>;
  /** Validates the decoded input, and returns it in a canonical form. */
  normalizeInput(input: unknown, context: DcpConnectorContext): DcpOutcome<Normalized>;
  /** Describes the request as text. */
  render(input: Normalized, context: DcpConnectorContext): DcpOutcome<string>;
  /** Returns the freshness of the result that `execute` would return. */
  fingerprint(input: Normalized, context: DcpConnectorContext): DcpOutcome<DcpFingerprint>;
  execute(
    input: Normalized,
    context: DcpConnectorContext,
    options?: DcpExecuteOptions,
  ): DcpOutcome<DcpExecutionResult>;
  inferSchema?(input: Normalized, context: DcpConnectorContext): DcpOutcome<DcpTabularSchema>;
  /** Returns the options of an input field with a lookup widget. */
  browseOptions?(
    lookup: { readonly field: string; readonly query: string },
    context: DcpConnectorContext,
  ): DcpOutcome<readonly DcpLookupOption[]>;
  readonly formatHttpError?: DcpHttpErrorFormatter;
}

/** What an operation can return. A runtime must accept all three forms. */
export type DcpOutcome<Value> = Value | Promise<Value> | Effect.Effect<Value, unknown>;

export interface DcpExecuteOptions {
  /** Maximum number of rows to return. */
  readonly limit?: number | undefined;
}

export interface DcpConnectorContext extends DcpBrokeredAccess {
  readonly orgId: string;
  readonly connectionId?: string | undefined;
  readonly connectorId: string;
  readonly connectorVersion: string;
  readonly sourceKey: string;
  readonly sourceDefinition: DcpSourceDefinition;
  /** The start of the run, as text. `now` is the same time. */
  readonly nowIso: string;
  readonly now: Date;
  readonly pluginId: string;
  readonly pluginVersion: string;
  readonly runner: DcpRunnerKind;
  readonly permissions: DcpPluginPermissions;
  readonly trustTier: DcpTrustTier;
  /** Names of the secrets approved for the run, sorted. */
  readonly secretKeys: readonly string[];
  /** `get` exists only if the runtime trusts the connector with the values of secrets. */
  readonly secrets: DcpSecretReferenceSet & Partial<Pick<DcpSecretResolver, "get">>;
  /** Like `secrets.get`, but for sources that are described in JSON. */
  readonly getSecret?: (name: string) => Promise<string | undefined>;
  readonly options?: { readonly cacheTtlSec?: number | undefined } | undefined;
  readonly checkPermission: (
    request: DcpPermissionCheckRequest,
  ) => Promise<DcpPermissionCheckResult>;
  readonly auditLog: (event: Readonly<Record<string, unknown>>) => void;
  readonly capabilities: DcpBrokeredAccess & {
    readonly localSqlTransport: DcpLocalSqlTransport;
  } & Partial<DcpHostCapabilities>;
}

/** Access to resources outside the plugin. Each call is checked against its permissions. */
export interface DcpBrokeredAccess {
  readonly hostFetch: (request: DcpHostFetchRequest) => Promise<DcpHttpResponse>;
  readonly httpFetch: DcpHttpFetch;
  readonly readFile: (path: string, encoding?: string) => Promise<string>;
  readonly statFile: (path: string) => Promise<DcpFileStatus>;
  readonly getEnv: (name: string) => Promise<string | undefined>;
}

/** A fetch without secrets. The body must be text. */
export type DcpHttpFetch = (
  target: string | URL | { readonly url: string },
  init?: DcpHttpRequestInit,
) => Promise<DcpHttpResponse>;

export interface DcpHttpRequestInit {
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string;
  readonly redirect?: "follow" | "error" | "manual";
}

export interface DcpHttpResponse {
  readonly status: number;
  readonly statusText: string;
  /** True from 200 to 299. */
  readonly ok: boolean;
  readonly url: string;
  readonly redirected: boolean;
  readonly headers: {
    readonly entries: () => Iterable<readonly [name: string, value: string]>;
    /** Returns the header's first value. The case of the name does not matter. */
    readonly get: (name: string) => string | null;
    readonly has: (name: string) => boolean;
  };
  readonly text: () => Promise<string>;
  readonly json: () => Promise<unknown>;
}

export interface DcpFileStatus {
  readonly size: number;
  readonly mtimeMs: number;
  readonly ctimeMs: number;
  readonly birthtimeMs: number;
  readonly isFile: boolean;
}

/** Fails with one of the errors of `contract/local-sql-transport.ts`. */
export type DcpLocalSqlTransport = (
  request: DcpLocalSqlTransportRequest,
) => Promise<DcpLocalSqlTransportResult>;
