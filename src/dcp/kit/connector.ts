/**
 * The one shape of every connector, first-party, authored or written for a plugin, and what a
 * runtime hands to it. For one run a runtime calls `normalizeInput`, `render`, `fingerprint` and
 * `execute`, in this order and with one context.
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
 * The operations are declared as methods, so that a connector may ask for a context with fewer
 * members or a narrower input.
 */
export interface DcpConnector<Normalized = any> {
  readonly manifest: DcpConnectorManifest;
  /** By the `inputSchemaKey` of the sources. Input without a schema arrives as it was given. */
  readonly inputSchemas: Readonly<Record<string, Schema.Schema.AnyNoContext>>;
  /** Checks the decoded input and brings it into one canonical form. */
  normalizeInput(input: unknown, context: DcpConnectorContext): DcpOutcome<Normalized>;
  /** Describes the request as text. */
  render(input: Normalized, context: DcpConnectorContext): DcpOutcome<string>;
  /** The freshness of the result that `execute` would give. */
  fingerprint(input: Normalized, context: DcpConnectorContext): DcpOutcome<DcpFingerprint>;
  execute(
    input: Normalized,
    context: DcpConnectorContext,
    options?: DcpExecuteOptions,
  ): DcpOutcome<DcpExecutionResult>;
  inferSchema?(input: Normalized, context: DcpConnectorContext): DcpOutcome<DcpTabularSchema>;
  /** Values to offer in the lookup widget of one input field. */
  browseOptions?(
    lookup: { readonly field: string; readonly query: string },
    context: DcpConnectorContext,
  ): DcpOutcome<readonly DcpLookupOption[]>;
  readonly formatHttpError?: DcpHttpErrorFormatter;
}

/** A connector answers in whichever of these ways suits it, and a runtime takes all three. */
export type DcpOutcome<Value> = Value | Promise<Value> | Effect.Effect<Value, unknown>;

export interface DcpExecuteOptions {
  /** The most rows to return. */
  readonly limit?: number | undefined;
}

export interface DcpConnectorContext extends DcpBrokeredAccess {
  readonly orgId: string;
  readonly connectionId?: string | undefined;
  readonly connectorId: string;
  readonly connectorVersion: string;
  readonly sourceKey: string;
  readonly sourceDefinition: DcpSourceDefinition;
  /** The start of the run; `now` is the same instant. */
  readonly nowIso: string;
  readonly now: Date;
  readonly pluginId: string;
  readonly pluginVersion: string;
  readonly runner: DcpRunnerKind;
  readonly permissions: DcpPluginPermissions;
  readonly trustTier: DcpTrustTier;
  /** Names of the secrets approved for the run, sorted. */
  readonly secretKeys: readonly string[];
  /** Only a runtime that trusts the connector with values offers `get`. */
  readonly secrets: DcpSecretReferenceSet & Partial<Pick<DcpSecretResolver, "get">>;
  /** Like `secrets.get`, for the connectors made from data. */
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

/** What a run may reach, each use after a check of the plugin's permissions. */
export interface DcpBrokeredAccess {
  readonly hostFetch: (request: DcpHostFetchRequest) => Promise<DcpHttpResponse>;
  readonly httpFetch: DcpHttpFetch;
  readonly readFile: (path: string, encoding?: string) => Promise<string>;
  readonly statFile: (path: string) => Promise<DcpFileStatus>;
  readonly getEnv: (name: string) => Promise<string | undefined>;
}

/** A fetch that carries no secrets and no body but text. */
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
    /** The first value under this name, whatever its case. */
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
