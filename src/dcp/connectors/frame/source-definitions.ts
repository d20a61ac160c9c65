/** How a first-party connector describes itself and its sources. */
import { Effect } from "effect";
import type { DcpConnectorManifest } from "../../contract/connector-manifest.ts";
import type {
  DcpSourceCapabilities,
  DcpSourceDefinition,
} from "../../contract/source-definition.ts";
import { standardApiCapabilities } from "../../kit/api-capabilities.ts";
import type { ConnectorErrorClass, ConnectorFailure } from "./connector.ts";

/** What every entry of a connector's table of sources says. */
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

/** The kit's block, for sources that may lack a time limit or a row cap, or discover their schema. */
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

/** Finds sources by their key. A name that every object inherits is none. */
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
