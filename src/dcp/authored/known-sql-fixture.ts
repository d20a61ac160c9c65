/**
 * Checks a Known-SQL source with recorded answers to its SQL, in place of the plugin host's SQL
 * transport.
 */
import { Data, Schema } from "effect";
import { FreeRecord, IsoTimestamp } from "../contract/fields.ts";
import type { DcpFingerprint } from "../contract/fingerprint.ts";
import {
  DcpLocalSqlOperation,
  DcpLocalSqlTransportResult,
  DcpSqlParameters,
} from "../contract/local-sql-transport.ts";
import { DcpTabularSchema } from "../contract/source-definition.ts";
import { DcpFingerprintStrength } from "../contract/vocabularies.ts";
import type { DcpLocalSqlTransport } from "../kit/connector.ts";
import type { FixtureCheck } from "./fixture-check.ts";
import type { JsonObject } from "./json-object.ts";
import type { KnownSqlInput } from "./known-sql-input.ts";
import { createKnownSqlSourceConnector } from "./known-sql-source.ts";
import type { DcpKnownSqlSourceSpec } from "./known-sql-spec.ts";

export const DcpKnownSqlFixtureExchange = Schema.Struct({
  operation: DcpLocalSqlOperation,
  expectedSql: Schema.NonEmptyString,
  expectedParameters: DcpSqlParameters,
  response: DcpLocalSqlTransportResult,
}).annotations({ identifier: "DcpKnownSqlFixtureExchange" });
export type DcpKnownSqlFixtureExchange = typeof DcpKnownSqlFixtureExchange.Type;

export const DcpKnownSqlFixture = Schema.Struct({
  version: Schema.Literal("1.0.0"),
  now: Schema.NonEmptyString,
  input: FreeRecord,
  /**
   * The recorded requests and answers, in the order in which the source sends the requests. The
   * request for a fingerprint comes first.
   */
  exchanges: Schema.NonEmptyArray(DcpKnownSqlFixtureExchange),
  expected: Schema.Struct({
    normalizedInput: Schema.Struct({ sql: Schema.NonEmptyString, parameters: DcpSqlParameters }),
    rows: Schema.Array(FreeRecord),
    schema: DcpTabularSchema,
    fingerprint: Schema.Struct({
      strength: DcpFingerprintStrength,
      keyParts: Schema.Array(Schema.NonEmptyString),
    }).annotations({ identifier: "DcpKnownSqlFixtureFingerprint" }),
  }).annotations({ identifier: "DcpKnownSqlFixtureExpected" }),
}).annotations({ identifier: "DcpKnownSqlFixture" });
export type DcpKnownSqlFixture = typeof DcpKnownSqlFixture.Type;

export class DcpAuthoredSqlFixtureError extends Data.TaggedError("DcpAuthoredSqlFixtureError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

export interface KnownSqlFixtureResult {
  readonly diagnostics: readonly FixtureCheck[];
  readonly normalizedInput: KnownSqlInput;
  readonly renderedContent: string;
  readonly rows: readonly JsonObject[];
  readonly schema: DcpTabularSchema;
  readonly fingerprint: DcpFingerprint;
}

/** Throws if the source or the replay fails. Only unexpected results become failed checks. */
export async function runKnownSqlFixture(options: {
  readonly source: DcpKnownSqlSourceSpec;
  readonly fixture: DcpKnownSqlFixture;
}): Promise<KnownSqlFixtureResult> {
  const { source, fixture } = options;
  const { sourceKey, label, description, auth } = source;
  const connector = createKnownSqlSourceConnector({
    pluginId: `fixture-${sourceKey}`,
    pluginVersion: "1.0.0",
    label,
    description,
    auth,
    source,
  });
  if (!Schema.is(IsoTimestamp)(fixture.now)) {
    throw new DcpAuthoredSqlFixtureError({
      message: "Known-SQL fixture now must be an ISO timestamp",
    });
  }

  const unused = [...fixture.exchanges];
  const context = {
    now: new Date(fixture.now),
    capabilities: { localSqlTransport: replayExchanges(unused) },
  };
  const normalizedInput = connector.normalizeInput(fixture.input);
  const renderedContent = connector.render(normalizedInput);
  const { rows, schema, fingerprint } = await connector.execute(normalizedInput, context);

  const { strength, keyParts } = fingerprint;
  const { expected } = fixture;
  const check = (name: string, label: string, wanted: unknown, actual: unknown): FixtureCheck => ({
    checkId: `authored-sql.${name}.${sourceKey}`,
    status: isSameText(wanted, actual) ? "passed" : "failed",
    message: `Known SQL ${label} the fixture contract.`,
  });
  const diagnostics: FixtureCheck[] = [
    check("normalize", "input normalization matches", expected.normalizedInput, normalizedInput),
    check("rows", "rows match", expected.rows, rows),
    check("schema", "schema matches", expected.schema, schema),
    check("fingerprint", "realized fingerprint matches", expected.fingerprint, {
      strength,
      keyParts,
    }),
  ];
  if (unused.length > 0) {
    diagnostics.push({
      checkId: `authored-sql.exchanges.${sourceKey}`,
      status: "failed",
      message: `Fixture left ${unused.length} transport exchanges unused.`,
    });
  }
  return { diagnostics, normalizedInput, renderedContent, rows, schema, fingerprint };
}

/** Removes each exchange from the list when it answers a request. */
function replayExchanges(exchanges: DcpKnownSqlFixtureExchange[]): DcpLocalSqlTransport {
  let asked = 0;
  return async ({ operation, sql, parameters }) => {
    asked++;
    const exchange = exchanges.shift();
    if (!exchange) {
      throw new DcpAuthoredSqlFixtureError({
        message: `Unexpected local SQL transport request ${asked}`,
      });
    }
    const { expectedSql, expectedParameters, response } = exchange;
    if (
      exchange.operation !== operation ||
      expectedSql !== sql ||
      !isSameText(expectedParameters, parameters)
    ) {
      throw new DcpAuthoredSqlFixtureError({
        message: `Local SQL fixture expected ${exchange.operation} ${expectedSql}`,
      });
    }
    return response;
  };
}

/** Unlike in the fixtures of API sources, the order of object members matters. */
function isSameText(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
