/**
 * Turns the spec of an authored source into a connector with that one source. An authored
 * source is described in JSON, not written as code.
 */
import { canonicalJson } from "../contract/canonical-json.ts";
import type { DcpExecutionResult } from "../contract/execution.ts";
import type { DcpFingerprint } from "../contract/fingerprint.ts";
import type { DcpSourceDefinition, DcpTabularSchema } from "../contract/source-definition.ts";
import type { DcpConnector, DcpExecuteOptions } from "../kit/connector.ts";
import { inferTabularSchema } from "../kit/tabular-schema.ts";
import {
  type AuthoredConnectorOptions,
  authoredConnectorManifest,
  rememberFingerprints,
} from "./authored-connector.ts";
import { authoredCachePolicy, fingerprintAuthoredSource } from "./freshness.ts";
import { normalizeAuthoredInput } from "./input.ts";
import type { JsonObject } from "./json-object.ts";
import { firstPage, type NextPage, pageAfter } from "./paging.ts";
import { type AuthoredSourceContext, sendAuthoredRequest } from "./requests.ts";
import { lookupResponsePath, projectAuthoredRows } from "./response-rows.ts";
import type { DcpAuthoredSourceSpec } from "./source-spec.ts";

export interface AuthoredSourceConnector extends DcpConnector<JsonObject> {
  normalizeInput(input: unknown): JsonObject;
  render(input: JsonObject): string;
  fingerprint(input: JsonObject, context: AuthoredSourceContext): Promise<DcpFingerprint>;
  execute(
    input: JsonObject,
    context: AuthoredSourceContext,
    options?: DcpExecuteOptions,
  ): Promise<DcpExecutionResult>;
}

export function createAuthoredSourceConnector(
  options: AuthoredConnectorOptions<DcpAuthoredSourceSpec>,
): AuthoredSourceConnector {
  const spec = options.source;
  const fingerprints = rememberFingerprints((input: JsonObject, context: AuthoredSourceContext) =>
    fingerprintAuthoredSource(spec, input, context),
  );
  return {
    manifest: authoredConnectorManifest(options, authoredSourceDefinition(spec)),
    inputSchemas: {},
    normalizeInput: (input) => normalizeAuthoredInput(spec.input.fields, input),
    render: (input) => renderContent(spec, input),
    fingerprint: fingerprints.measure,
    execute: async (input, context, { limit = Infinity } = {}) => {
      const fingerprint = await fingerprints.take(input, context);
      const maxRows = Math.min(spec.maxRowsPerExecution, limit);
      const { rows, incrementalCursor } = await fetchAuthoredRows(spec, input, context, maxRows);
      const schema = chooseSchema(spec, rows);
      return {
        rows,
        schema,
        fingerprint,
        metadata: {
          rowCount: rows.length,
          schema,
          diagnostics: {
            sourceKind: spec.kind,
            pagination: spec.pagination.type,
            incremental: spec.incremental.supported,
            ...(incrementalCursor !== undefined && { incrementalCursor }),
          },
        },
      };
    },
  };
}

export function authoredSourceDefinition(spec: DcpAuthoredSourceSpec): DcpSourceDefinition {
  const { kind, pagination, freshness, schemaStrategy } = spec;
  return {
    sourceKey: spec.sourceKey,
    label: spec.label,
    description: spec.description,
    inputSchemaKey: spec.inputSchemaKey,
    schemaStrategy,
    cachePolicy: authoredCachePolicy(freshness),
    capabilities: {
      outputType: "tabular",
      queryModel: "api",
      schemaDiscovery: {
        supported: schemaStrategy.type !== "declared",
        requiresConnection: spec.auth.secretKeys.length > 0,
        supportsPartialDiscovery: schemaStrategy.type === "dynamic",
      },
      validation: {
        supportsSyntaxValidation: true,
        supportsSemanticValidation: true,
        supportsDryRun: true,
        supportsExecutionPreview: true,
      },
      parameterization: {
        supported: true,
        style: "named",
        supportsTypeHints: true,
        supportsPreparedStatements: false,
        supportsLimitPushdown: true,
      },
      cancellation: { supported: true },
      streaming: { supported: false },
      refresh: { unattendedPolicy: "allowed" },
      maxRowsPerExecution: spec.maxRowsPerExecution,
      supportsIncrementalLoad: spec.incremental.supported,
      notes: `${kind} table source; pagination=${pagination.type}; freshness=${freshness.type}; schema=${schemaStrategy.type}`,
    },
  };
}

function renderContent(spec: DcpAuthoredSourceSpec, normalizedInput: JsonObject): string {
  const { url, method, query, body = null } = spec.request;
  return canonicalJson({
    sourceKey: spec.sourceKey,
    kind: spec.kind,
    request: { url, method, query, body },
    normalizedInput,
  });
}

/** Stops without an error at the source's page limit, even if there are more pages. */
async function fetchAuthoredRows(
  spec: DcpAuthoredSourceSpec,
  input: JsonObject,
  context: AuthoredSourceContext,
  maxRows: number,
): Promise<{ readonly rows: JsonObject[]; readonly incrementalCursor: unknown }> {
  const { pagination, incremental } = spec;
  const maxPages = pagination.type === "none" ? 1 : pagination.maxPages;
  const rows: JsonObject[] = [];
  let incrementalCursor: unknown;
  let next: NextPage | undefined = firstPage(pagination);
  for (let index = 0; next && index < maxPages && rows.length < maxRows; index++) {
    const page = { ...next.state, index };
    const answer = await sendAuthoredRequest(spec, context, { input, page, nextUrl: next.url });
    const found = projectAuthoredRows(spec.response, answer.body);
    if (incremental.supported && incremental.cursorOutputPath !== undefined) {
      incrementalCursor = lookupResponsePath(answer.body, incremental.cursorOutputPath);
    }
    for (const row of found.slice(0, maxRows - rows.length)) rows.push(row);
    next = rows.length < maxRows ? pageAfter(pagination, next, answer) : undefined;
  }
  return { rows, incrementalCursor };
}

function chooseSchema(
  { schemaStrategy }: DcpAuthoredSourceSpec,
  rows: readonly JsonObject[],
): DcpTabularSchema {
  if (schemaStrategy.type === "declared") return schemaStrategy.schema;
  const inferred = inferTabularSchema(rows, { inferTemporalStrings: true });
  return inferred.fields.length === 0 && schemaStrategy.type === "inferred"
    ? (schemaStrategy.schema ?? inferred)
    : inferred;
}
