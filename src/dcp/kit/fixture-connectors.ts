/** Connectors with fixed rows for testing a runtime, one for each strength of fingerprint. */
import { Schema } from "effect";
import type { DcpExecutionResult } from "../contract/execution.ts";
import { PositiveInteger, optional } from "../contract/fields.ts";
import type { DcpFingerprint } from "../contract/fingerprint.ts";
import type { DcpTabularSchema } from "../contract/source-definition.ts";
import type { DcpFingerprintStrength } from "../contract/vocabularies.ts";
import type { DcpConnector } from "./connector.ts";
import { ttlFingerprint } from "./ttl-fingerprint.ts";

/**
 * Used for both the manifest's cache policy and the fingerprint, so that the two agree.
 */
const TTL_SECONDS = 300;

/**
 * Found by the runtime under `fixtureInput`, the key that the source names as its
 * `inputSchemaKey`. The two must stay equal.
 */
const FixtureInput = Schema.Struct({
  dataset: Schema.String,
  limit: optional(PositiveInteger),
}).annotations({ identifier: "FixtureInput" });
type FixtureInput = typeof FixtureInput.Type;

const schema: DcpTabularSchema = {
  fields: [
    { name: "id", type: "string", nullable: false },
    { name: "value", type: "number", nullable: false },
  ],
  primaryKey: ["id"],
};

const rows = [
  { id: "row_1", value: 1 },
  { id: "row_2", value: 2 },
];

/**
 * What differs between the fixtures. `fingerprint` gets normalized input and must depend on
 * nothing but its arguments, because it is called separately for `fingerprint` and for `execute`.
 */
export interface FixtureConnectorOptions {
  readonly connectorId: string;
  readonly label: string;
  readonly defaultStrength: DcpFingerprintStrength;
  readonly fingerprint: (input: FixtureInput, now: Date) => DcpFingerprint;
}

/**
 * Narrows the general interface: results are plain values instead of promises or effects, and the
 * context needs only `now`. A test can therefore call the methods directly, without a full
 * context.
 */
export interface FixtureConnector extends DcpConnector<FixtureInput> {
  normalizeInput(input: FixtureInput): FixtureInput;
  render(input: FixtureInput): string;
  fingerprint(input: FixtureInput, context: { readonly now: Date }): DcpFingerprint;
  execute(input: FixtureInput, context: { readonly now: Date }): DcpExecutionResult;
}

/**
 * Builds the manifest and the operations around the given fingerprint function. Only a `ttl`
 * fixture declares `ttlSeconds`, and only a `none` fixture is declared not cacheable.
 */
export function FixtureConnector(options: FixtureConnectorOptions): FixtureConnector {
  const { connectorId, label, defaultStrength, fingerprint } = options;
  return {
    manifest: {
      protocolVersion: "dcp-source-v1",
      connectorId,
      connectorVersion: "1.0.0",
      label,
      description: `${label} fixture connector for DCP contract tests.`,
      trustTier: "first_party",
      auth: { type: "none" },
      sources: [
        {
          sourceKey: "table",
          label: "Fixture Table",
          description: "Deterministic tabular fixture source.",
          inputSchemaKey: "fixtureInput",
          schemaStrategy: { type: "declared", schema },
          cachePolicy: {
            cacheable: defaultStrength !== "none",
            defaultStrength,
            ...(defaultStrength === "ttl" && { ttlSeconds: TTL_SECONDS }),
          },
        },
      ],
    },
    inputSchemas: { fixtureInput: FixtureInput },
    // ` Sales ` and `sales` both become `sales`, so they share one rendered text and one
    // fingerprint key. The later operations don't repeat this step and expect its result.
    normalizeInput: ({ dataset, limit }) => ({ dataset: dataset.trim().toLowerCase(), limit }),
    render: ({ dataset }) => `fixture://${dataset}`,
    fingerprint: (input, { now }) => fingerprint(input, now),
    execute: (input, { now }) => {
      // Without a limit, `slice` gets undefined as its end and returns both rows. A limit of 1
      // returns `row_1`, and one above 2 returns both. `rowCount` is the number after this cut.
      const found = rows.slice(0, input.limit);
      return {
        rows: found,
        schema,
        fingerprint: fingerprint(input, now),
        metadata: {
          rowCount: found.length,
          schema,
          diagnostics: { dataset: input.dataset, fixture: true },
        },
      };
    },
  };
}

export const strongFixtureConnector = FixtureConnector({
  connectorId: "fixture-strong",
  label: "Strong Fingerprint Fixture",
  defaultStrength: "strong",
  // The key parts ignore `now`, so each run on the same dataset has the same key; only
  // `observedAt` changes.
  fingerprint: ({ dataset }, now) => ({
    keyParts: [`dataset:${dataset}`, "content-sha256:fixture-v1"],
    strength: "strong",
    observedAt: now.toISOString(),
    diagnostics: { strategy: "immutable content hash" },
  }),
});

export const weakFixtureConnector = FixtureConnector({
  connectorId: "fixture-weak",
  label: "Weak Fingerprint Fixture",
  defaultStrength: "weak",
  // The watermark is a constant too. Only the declared strength tells a runtime to rely on it
  // less.
  fingerprint: ({ dataset }, now) => ({
    keyParts: [`dataset:${dataset}`, "watermark:2026-05-01T00:00:00.000Z"],
    strength: "weak",
    observedAt: now.toISOString(),
    diagnostics: { strategy: "mutable source watermark" },
  }),
});

export const ttlFixtureConnector = FixtureConnector({
  connectorId: "fixture-ttl",
  label: "TTL Fingerprint Fixture",
  defaultStrength: "ttl",
  fingerprint: ({ dataset }, now) => {
    // Called without key parts, just to get the expiry, which then becomes a key part itself. With
    // `now` at 00:00:00, 300 seconds give `ttl-expires:` with 00:05:00. The new `keyParts` must
    // follow the spread, or the empty list would replace them.
    const held = ttlFingerprint({ keyParts: [], now, ttlSeconds: TTL_SECONDS });
    return {
      ...held,
      keyParts: [`dataset:${dataset}`, `ttl-expires:${held.expiresAt}`],
      diagnostics: { strategy: "time bucket ttl" },
    };
  },
});

export const noneFixtureConnector = FixtureConnector({
  connectorId: "fixture-none",
  label: "No Fingerprint Fixture",
  defaultStrength: "none",
  // The time is part of the key, so runs that start at different milliseconds never share one.
  fingerprint: ({ dataset }, now) => ({
    keyParts: [`dataset:${dataset}`, `observed:${now.toISOString()}`],
    strength: "none",
    observedAt: now.toISOString(),
    diagnostics: { strategy: "always fresh; no cache reuse guarantee" },
  }),
});
