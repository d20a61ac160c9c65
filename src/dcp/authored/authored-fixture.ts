/**
 * Replays recorded API responses to an authored source, which is described in JSON, and checks that
 * the source returns the expected rows. Uses no network: the responses and the time come from the
 * recording, and all secrets have the same fixed value.
 */
import { Data, Schema } from "effect";
import { errorMessage } from "../../base/error-cause.ts";
import { canonicalJson } from "../contract/canonical-json.ts";
import { FreeRecord, IsoTimestamp, optional, TextTable } from "../contract/fields.ts";
import type { DcpFingerprint } from "../contract/fingerprint.ts";
import { DcpTabularSchema } from "../contract/source-definition.ts";
import { DcpFingerprintStrength } from "../contract/vocabularies.ts";
import { inferTabularSchema } from "../kit/tabular-schema.ts";
import { type AuthoredSourceConnector, createAuthoredSourceConnector } from "./authored-source.ts";
import type { FixtureCheck } from "./fixture-check.ts";
import { authoredCachePolicy } from "./freshness.ts";
import type { JsonObject } from "./json-object.ts";
import type { AuthoredHttpFetch, AuthoredSourceContext } from "./requests.ts";
import { type DcpAuthoredSourceSpec, decodeAuthoredSourceSpec } from "./source-spec.ts";

export const DcpAuthoredFixtureResponse = Schema.Struct({
  status: Schema.Int,
  headers: TextTable,
  body: Schema.Unknown,
  /** If given, the source must have sent this request. */
  expectedRequest: optional(
    Schema.Struct({
      method: Schema.Literal("GET", "POST", "PUT", "HEAD"),
      url: Schema.NonEmptyString,
      body: optional(Schema.Unknown),
    }).annotations({ identifier: "DcpAuthoredFixtureResponseExpectedRequest" }),
  ),
}).annotations({ identifier: "DcpAuthoredFixtureResponse" });
export type DcpAuthoredFixtureResponse = typeof DcpAuthoredFixtureResponse.Type;

export const DcpAuthoredFixtureErrorCase = Schema.Struct({
  name: Schema.NonEmptyString,
  input: FreeRecord,
  responses: Schema.NonEmptyArray(DcpAuthoredFixtureResponse),
  phase: Schema.Literal("normalize", "fingerprint", "execute"),
  messageIncludes: Schema.NonEmptyString,
}).annotations({ identifier: "DcpAuthoredFixtureErrorCase" });
export type DcpAuthoredFixtureErrorCase = typeof DcpAuthoredFixtureErrorCase.Type;

export const DcpAuthoredSourceFixture = Schema.Struct({
  version: Schema.Literal("1.0.0"),
  /** Validated only when the fixture runs, so that an invalid time becomes a failed check. */
  now: Schema.NonEmptyString,
  input: FreeRecord,
  responses: Schema.NonEmptyArray(DcpAuthoredFixtureResponse),
  expected: Schema.Struct({
    normalizedInput: FreeRecord,
    rows: Schema.Array(FreeRecord),
    schema: optional(DcpTabularSchema),
    incrementalCursor: optional(Schema.Unknown),
    fingerprint: optional(
      Schema.Struct({
        strength: DcpFingerprintStrength,
        keyParts: Schema.Array(Schema.NonEmptyString),
      }).annotations({ identifier: "DcpAuthoredSourceFixtureFingerprint" }),
    ),
  }).annotations({ identifier: "DcpAuthoredSourceFixtureExpected" }),
  errorCases: Schema.NonEmptyArray(DcpAuthoredFixtureErrorCase),
}).annotations({ identifier: "DcpAuthoredSourceFixture" });
export type DcpAuthoredSourceFixture = typeof DcpAuthoredSourceFixture.Type;

export class DcpAuthoredFixtureError extends Data.TaggedError("DcpAuthoredFixtureError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

export interface AuthoredFixtureResult {
  readonly diagnostics: readonly FixtureCheck[];
  /** Empty if the run failed. The fields below are absent if it failed before their step. */
  readonly rows: readonly JsonObject[];
  readonly inferredSchema?: DcpTabularSchema;
  readonly normalizedInput?: JsonObject;
  readonly renderedContent?: string;
  readonly fingerprint?: DcpFingerprint;
  readonly incrementalCursor?: unknown;
}

/** Throws if the source spec or the fixture is invalid. Other errors become failed checks. */
export async function runAuthoredSourceFixture(options: {
  readonly source: unknown;
  readonly fixture: unknown;
}): Promise<AuthoredFixtureResult> {
  const spec = decodeAuthoredSourceSpec(options.source);
  const fixture = Schema.decodeUnknownSync(DcpAuthoredSourceFixture)(options.fixture);
  const connector = createAuthoredSourceConnector({
    pluginId: "fixture-plugin",
    pluginVersion: "0.0.0-fixture",
    label: "Fixture Plugin",
    auth: spec.auth,
    source: spec,
  });

  const result = await runRecording(spec, fixture, connector);
  const errorChecks: FixtureCheck[] = [];
  for (const errorCase of fixture.errorCases) {
    errorChecks.push(await runErrorCase(spec, fixture, connector, errorCase));
  }
  return { ...result, diagnostics: [...result.diagnostics, ...errorChecks] };
}

async function runRecording(
  spec: DcpAuthoredSourceSpec,
  fixture: DcpAuthoredSourceFixture,
  connector: AuthoredSourceConnector,
): Promise<AuthoredFixtureResult> {
  let produced: Omit<AuthoredFixtureResult, "diagnostics"> = { rows: [] };
  try {
    const context = createContext(spec, fixture.now, fixture.responses);
    const normalizedInput = connector.normalizeInput(fixture.input);
    produced = { ...produced, normalizedInput };
    produced = { ...produced, renderedContent: connector.render(normalizedInput) };
    produced = { ...produced, fingerprint: await connector.fingerprint(normalizedInput, context) };
    const { rows, metadata, fingerprint } = await connector.execute(normalizedInput, context);
    const inferredSchema = inferTabularSchema(rows, { inferTemporalStrings: true });
    const incrementalCursor = metadata?.diagnostics?.["incrementalCursor"];
    return {
      ...produced,
      rows,
      inferredSchema,
      ...(incrementalCursor !== undefined && { incrementalCursor }),
      diagnostics: [
        checkEqual(
          `authored.normalize.${spec.sourceKey}`,
          "normalized input",
          fixture.expected.normalizedInput,
          normalizedInput,
        ),
        checkEqual(
          `authored.rows.${spec.sourceKey}`,
          "normalized rows",
          fixture.expected.rows,
          rows,
        ),
        checkFingerprint(spec, fixture, fingerprint),
        checkIncrementalCursor(spec, fixture, incrementalCursor),
        checkSchema(spec, fixture, inferredSchema),
      ],
    };
  } catch (error) {
    return {
      ...produced,
      diagnostics: [
        {
          checkId: `authored.execution.${spec.sourceKey}`,
          status: "failed",
          message: `Authored source fixture execution failed: ${errorMessage(error)}`,
        },
      ],
    };
  }
}

/** Passes for an error with the expected text, even if an earlier step than expected throws it. */
async function runErrorCase(
  spec: DcpAuthoredSourceSpec,
  fixture: DcpAuthoredSourceFixture,
  connector: AuthoredSourceConnector,
  { name, input, responses, phase, messageIncludes }: DcpAuthoredFixtureErrorCase,
): Promise<FixtureCheck> {
  const checkId = `authored.error.${spec.sourceKey}.${name}`;
  try {
    const normalizedInput = connector.normalizeInput(input);
    if (phase !== "normalize") {
      await connector[phase](normalizedInput, createContext(spec, fixture.now, responses));
    }
  } catch (error) {
    const actual = errorMessage(error);
    const isExpected = actual.includes(messageIncludes);
    return {
      checkId,
      status: isExpected ? "passed" : "failed",
      message: isExpected
        ? `Expected ${phase} error was surfaced.`
        : `Error did not include expected text "${messageIncludes}".`,
      details: { actual, expected: messageIncludes },
    };
  }
  return { checkId, status: "failed", message: `Expected ${phase} error was not raised.` };
}

function createContext(
  spec: DcpAuthoredSourceSpec,
  now: string,
  responses: readonly DcpAuthoredFixtureResponse[],
): AuthoredSourceContext & { readonly sourceKey: string } {
  if (!Schema.is(IsoTimestamp)(now)) {
    throw new DcpAuthoredFixtureError({ message: "Fixture now must be an ISO timestamp" });
  }
  return {
    sourceKey: spec.sourceKey,
    now: new Date(now),
    httpFetch: replayAuthoredResponses(responses),
    getSecret: async () => "fixture-secret",
  };
}

function replayAuthoredResponses(
  responses: readonly DcpAuthoredFixtureResponse[],
): AuthoredHttpFetch {
  let asked = 0;
  return async (url, { method, body }) => {
    const response = responses[asked++];
    if (!response) {
      throw new DcpAuthoredFixtureError({ message: `Unexpected authored source request ${asked}` });
    }
    refuseOtherRequest(response.expectedRequest, { url, method, body });
    return {
      status: response.status,
      ok: 200 <= response.status && response.status < 300,
      // With an empty URL, links to next pages are resolved against the request's URL.
      url: "",
      headers: { entries: () => Object.entries(response.headers) },
      json: async () => response.body,
    };
  };
}

function refuseOtherRequest(
  expected: DcpAuthoredFixtureResponse["expectedRequest"],
  request: { readonly url: string; readonly method: string; readonly body: string | undefined },
): void {
  if (!expected) return;
  if (request.method !== expected.method || request.url !== expected.url) {
    throw new DcpAuthoredFixtureError({
      message: `Expected ${expected.method} ${expected.url}, received ${request.method} ${request.url}`,
    });
  }
  const body: unknown = request.body === undefined ? undefined : JSON.parse(request.body);
  if (expected.body !== undefined && !isSameJson(expected.body, body)) {
    throw new DcpAuthoredFixtureError({
      message: "Authored source request body did not match fixture",
    });
  }
}

function checkEqual(
  checkId: string,
  label: string,
  expected: unknown,
  actual: unknown,
): FixtureCheck {
  return isSameJson(expected, actual)
    ? { checkId, status: "passed", message: `Fixture ${label} matched.` }
    : {
        checkId,
        status: "failed",
        message: `Fixture ${label} did not match.`,
        details: { expected, actual },
      };
}

function checkFingerprint(
  { sourceKey, freshness }: DcpAuthoredSourceSpec,
  { expected: { fingerprint: expected } }: DcpAuthoredSourceFixture,
  fingerprint: DcpFingerprint,
): FixtureCheck {
  const { strength, keyParts, observedAt, expiresAt } = fingerprint;
  const cachePolicy = authoredCachePolicy(freshness);
  const isExpected =
    !expected || (expected.strength === strength && isSameJson(expected.keyParts, keyParts));
  const holdsForAWhile = expiresAt !== undefined && Date.parse(expiresAt) > Date.parse(observedAt);
  const fitsPolicy =
    (strength !== "none") === cachePolicy.cacheable && (strength !== "ttl" || holdsForAWhile);
  const hasPassed = isExpected && fitsPolicy && keyParts.length > 0;
  return {
    checkId: `authored.fingerprint.${sourceKey}`,
    status: hasPassed ? "passed" : "failed",
    message: hasPassed
      ? `Authored ${strength} fingerprint matches the cache policy.`
      : "Authored fingerprint did not match the fixture or cache policy.",
    details: { fingerprint, cachePolicy, expected },
  };
}

function checkIncrementalCursor(
  { sourceKey, incremental }: DcpAuthoredSourceSpec,
  { expected }: DcpAuthoredSourceFixture,
  actual: unknown,
): FixtureCheck {
  const checkId = `authored.incremental.${sourceKey}`;
  if (!incremental.supported) {
    return {
      checkId,
      status: "passed",
      message: "Source explicitly declares full-refresh behavior.",
    };
  }
  const hasMatched =
    expected.incrementalCursor !== undefined && isSameJson(expected.incrementalCursor, actual);
  return {
    checkId,
    status: hasMatched ? "passed" : "failed",
    message: `Incremental cursor ${hasMatched ? "matched" : "did not match"} the captured response.`,
    details: {
      cursorInputField: incremental.cursorInputField,
      cursorOutputPath: incremental.cursorOutputPath,
      expected: expected.incrementalCursor,
      actual,
    },
  };
}

function checkSchema(
  { sourceKey, schemaStrategy }: DcpAuthoredSourceSpec,
  { expected }: DcpAuthoredSourceFixture,
  inferred: DcpTabularSchema,
): FixtureCheck {
  const checkId = `authored.schema.${sourceKey}`;
  const strategy = schemaStrategy.type;
  const baseline = strategy === "dynamic" ? expected.schema : schemaStrategy.schema;
  if (!baseline) {
    return {
      checkId,
      status: "passed",
      message: `Dynamic schema inferred ${inferred.fields.length} fields.`,
      details: { strategy, inferred },
    };
  }
  const drift = findSchemaDrift(baseline, inferred);
  return {
    checkId,
    status: drift.length === 0 ? "passed" : "warning",
    message:
      drift.length === 0
        ? `Fixture schema matches the ${strategy} baseline.`
        : `Schema drift detected: ${drift.join("; ")}.`,
    details: { strategy, baseline, inferred, drift },
  };
}

function findSchemaDrift(baseline: DcpTabularSchema, inferred: DcpTabularSchema): string[] {
  const known = new Set(baseline.fields.map(({ name }) => name));
  const found = new Map(inferred.fields.map(({ name, type }) => [name, type]));
  const changes = baseline.fields.flatMap(({ name, type }) => {
    const now = found.get(name);
    if (now === undefined) return [`missing field ${name}`];
    const isSame = now === type || (type === "number" && now === "integer");
    return isSame ? [] : [`field ${name} changed ${type} -> ${now}`];
  });
  const added = inferred.fields.filter(({ name }) => !known.has(name));
  return [...changes, ...added.map(({ name }) => `new field ${name}`)];
}

function isSameJson(a: unknown, b: unknown): boolean {
  return canonicalJson(a) === canonicalJson(b);
}
