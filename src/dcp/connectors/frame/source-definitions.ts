/** Builds the descriptions of first-party connectors and their sources. */
import { Effect } from "effect";
import type { DcpConnectorManifest } from "../../contract/connector-manifest.ts";
import type {
  DcpSourceCapabilities,
  DcpSourceDefinition,
} from "../../contract/source-definition.ts";
import { standardApiCapabilities } from "../../kit/api-capabilities.ts";
import type { ConnectorErrorClass, ConnectorFailure } from "./connector.ts";

/** The texts that every source of a connector has. */
export interface SourceTexts {
  readonly label: string;
  readonly description: string;
  readonly notes: string;
}

export function firstPartyManifest(
  connector: Pick<DcpConnectorManifest, "connectorId" | "label" | "description" | "sources">,
): DcpConnectorManifest {
  const { sources, ...names } = connector;
  return {
    protocolVersion: "dcp-source-v1",
    connectorVersion: "1.0.0",
    ...names,
    trustTier: "first_party",
    auth: { type: "connection", connectionKinds: [connector.connectorId] },
    sources,
  };
}

export function ttlCachePolicy(ttlSeconds: number): DcpSourceDefinition["cachePolicy"] {
  return { cacheable: true, defaultStrength: "ttl", ttlSeconds };
}

/**
 * Like the kit's `standardApiCapabilities`, but time limit and row limit are optional, and a source
 * can discover its schema.
 */
export function apiCapabilities(source: {
  readonly notes: string;
  readonly defaultTimeoutMs?: number;
  readonly maxRowsPerExecution?: number;
  readonly schemaCacheSeconds?: number;
}): DcpSourceCapabilities {
  const { schemaCacheSeconds, ...own } = source;
  const {
    defaultTimeoutMs: _timeout,
    maxRowsPerExecution: _cap,
    ...common
  } = standardApiCapabilities({ defaultTimeoutMs: 1, maxRowsPerExecution: 1, notes: own.notes });
  return {
    ...common,
    ...own,
    ...(schemaCacheSeconds !== undefined && {
      schemaDiscovery: {
        ...common.schemaDiscovery,
        supported: true,
        cacheableDurationSeconds: schemaCacheSeconds,
      },
    }),
  };
}

/** Returns a function that finds a source by its key. Ignores inherited names ("constructor"). */
export function sourceFinder<Profile>(
  connectorLabel: string,
  ConnectorError: ConnectorErrorClass,
  profiles: Readonly<Record<string, Profile>>,
): (sourceKey: string) => Effect.Effect<Profile, ConnectorFailure> {
  return (sourceKey) =>
    Object.hasOwn(profiles, sourceKey)
      ? Effect.succeed(profiles[sourceKey]!)
      : Effect.fail(
          new ConnectorError({ message: `Unknown ${connectorLabel} source key: ${sourceKey}` }),
        );
}
