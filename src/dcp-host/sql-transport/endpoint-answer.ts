/** Decodes the answer of an SQL endpoint, and turns it into the result that a plugin gets. */
import { Schema } from "effect";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { optional } from "../../dcp/contract/fields.ts";
import {
  DcpLocalSqlPayloadError,
  type DcpLocalSqlTransportPolicy,
  type DcpLocalSqlTransportRequest,
  DcpLocalSqlTransportResult,
} from "../../dcp/contract/local-sql-transport.ts";
import type { DcpSqlEngine } from "../../dcp/contract/vocabularies.ts";
import { localSqlFieldTypeCategory, localSqlNativeTypeCategory } from "./field-types.ts";

const EndpointField = Schema.Struct({
  name: Schema.NonEmptyString,
  nativeType: optional(Schema.NonEmptyString),
  dataTypeID: optional(Schema.Int),
  nullable: optional(Schema.Boolean),
  description: optional(Schema.NonEmptyString),
});

const DcpLocalSqlEndpointResponse = Schema.Struct({
  // Keeps the original row objects, since a decoded copy would lose a column called __proto__.
  rows: optional(Schema.Array(Schema.declare(isPlainRecord))),
  fields: optional(Schema.Array(EndpointField)),
  fingerprintValue: optional(Schema.NonEmptyString),
  diagnostics: optional(DcpLocalSqlTransportResult.fields.diagnostics),
});
type DcpLocalSqlEndpointResponse = typeof DcpLocalSqlEndpointResponse.Type;

export function malformedResponse(
  { policyId }: DcpLocalSqlTransportPolicy,
  fault: string,
  cause?: unknown,
): DcpLocalSqlPayloadError {
  const message = `Local SQL transport ${policyId} ${fault}.`;
  return new DcpLocalSqlPayloadError({ reason: "MalformedResponse", message, policyId, cause });
}

export function decodeDcpLocalSqlEndpointResponse(
  policy: DcpLocalSqlTransportPolicy,
  value: unknown,
): DcpLocalSqlEndpointResponse {
  try {
    return Schema.decodeUnknownSync(DcpLocalSqlEndpointResponse)(value);
  } catch (cause) {
    throw malformedResponse(policy, "returned a malformed response", cause);
  }
}

export function rowLimit(
  policy: DcpLocalSqlTransportPolicy,
  request: DcpLocalSqlTransportRequest,
): number {
  return request.operation === "execute" ? Math.min(request.limit, policy.maxRows) : policy.maxRows;
}

export function shapeDcpLocalSqlResponse(
  policy: DcpLocalSqlTransportPolicy,
  request: DcpLocalSqlTransportRequest,
  response: DcpLocalSqlEndpointResponse,
): DcpLocalSqlTransportResult {
  const { policyId, maxErrors } = policy;
  const { rows = [], fields = [], fingerprintValue } = response;
  const diagnostics = [...(response.diagnostics ?? [])];
  const errors = diagnostics.filter(({ severity }) => severity === "error").length;
  if (errors > maxErrors) {
    const message = `Local SQL transport ${policyId} returned ${errors} errors; the host limit is ${maxErrors}.`;
    throw new DcpLocalSqlPayloadError({ reason: "ErrorLimitExceeded", message, policyId });
  }
  const limit = rowLimit(policy, request);
  if (rows.length > limit) {
    const message = `Result was truncated to the host-owned ${limit}-row limit.`;
    diagnostics.push({ code: "DcpLocalSqlRowsTruncated", message, severity: "warning" });
  }
  const names = fields.map(({ name }) => name);
  const repeated = names.find((name, index) => names.indexOf(name) < index);
  if (repeated !== undefined)
    throw malformedResponse(policy, `returned duplicate field name ${repeated}`);

  const namedColumns = (row: Readonly<Record<string, unknown>>) =>
    Object.fromEntries(names.map((name) => [name, Object.hasOwn(row, name) ? row[name] : null]));
  return {
    rows: rows.slice(0, limit).map((row) => (names.length === 0 ? row : namedColumns(row))),
    fields: fields.map((field) => typedField(request.engine, field)),
    ...(fingerprintValue !== undefined && { fingerprintValue }),
    diagnostics,
  };
}

function typedField(engine: DcpSqlEngine, field: typeof EndpointField.Type) {
  const { name, nativeType, dataTypeID, ...rest } = field;
  return dataTypeID === undefined
    ? {
        name,
        nativeType: nativeType ?? "unknown",
        type: localSqlNativeTypeCategory(engine, nativeType ?? ""),
        ...rest,
      }
    : {
        name,
        nativeType: nativeType ?? `pg_oid:${dataTypeID}`,
        type: localSqlFieldTypeCategory(dataTypeID),
        ...rest,
      };
}
