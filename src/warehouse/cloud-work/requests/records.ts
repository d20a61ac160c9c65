/**
 * Decodes the cloud's work requests. The upload URLs in them are credentials, so errors name the
 * fields that are not valid, but never their values.
 */
import { Either, ParseResult, Schema } from "effect";
import { plainText } from "../../../base/error-cause.ts";
import { recordOrEmpty } from "../../../base/untyped-values.ts";
import type { WarehouseProvider } from "../../sign-in/request-contexts.ts";

const text = Schema.String;
const optionalText = Schema.optionalWith(text, { exact: true });
const optionalTexts = Schema.optionalWith(Schema.Array(text), { exact: true });

const DesktopQueryRequest = Schema.Struct({
  id: text,
  /** The id of the warehouse connection, which the user knows as a local source. */
  databaseConfigId: Schema.NullOr(text),
  /** Only for logs. What is done depends on the `type` in `requestParams`. */
  requestType: Schema.Literal(
    "schema_scan",
    "query_execution",
    "connection_test",
    "catalog_preview",
  ),
  status: Schema.NullOr(text),
  requestParams: Schema.Unknown,
});
export type DesktopQueryRequest = typeof DesktopQueryRequest.Type;

export const SnowflakeConnection = Schema.Struct({
  account: text,
  warehouse: text,
  database: optionalText,
  role: optionalText,
});
export const BigQueryConnection = Schema.Struct({ projectId: text, location: text });
export const DatabricksConnection = Schema.Struct({
  host: text,
  httpPath: text,
  catalog: optionalText,
  schema: optionalText,
});

/** Which schemas to scan. Only requests for Snowflake say this. */
export const SnowflakeScanScope = Schema.Struct({
  schemaFilter: Schema.optionalWith(
    Schema.Struct({ include: optionalTexts, exclude: optionalTexts }),
    { exact: true },
  ),
});
/** A catalog preview can also name a single schema. */
export const SnowflakePreviewScope = Schema.Struct({
  ...SnowflakeScanScope.fields,
  schema: optionalText,
});

const upload = { uploadUrl: text, uploadKey: text };
const WORK = {
  schema_scan: Schema.Struct({ type: Schema.Literal("schema_scan"), ...upload }),
  query_execution: Schema.Struct({ type: Schema.Literal("query_execution"), sql: text, ...upload }),
  connection_test: Schema.Struct({ type: Schema.Literal("connection_test") }),
  catalog_preview: Schema.Struct({
    type: Schema.Literal("catalog_preview"),
    ...upload,
    connectionFingerprint: text,
    sourceTempConfigId: optionalText,
  }),
};
export type RequestType = keyof typeof WORK;
/** What a request asks for, without the connection to the warehouse. */
export type Work<Type extends RequestType = RequestType> = (typeof WORK)[Type]["Type"];

export type DesktopQueryResultMetadata =
  | { readonly type: "schema_scan"; readonly tableCount: number }
  | {
      readonly type: "query_execution";
      readonly fields: readonly { name: string; dataTypeID: number; nativeType: string }[];
      readonly rowCount: number;
      readonly checksum: string;
      readonly sizeBytes: number;
    }
  | { readonly type: "connection_test"; readonly success: boolean; readonly message: string }
  | {
      readonly type: "catalog_preview";
      readonly tableCount: number;
      readonly connectionFingerprint: string;
    };

export const PROVIDER_NAMES = {
  snowflake: "Snowflake",
  bigquery: "BigQuery",
  databricks: "Databricks",
} as const;

export function providerOf(params: unknown): WarehouseProvider {
  const { provider } = recordOrEmpty(params);
  return provider === "bigquery" || provider === "databricks" ? provider : "snowflake";
}

export const decodeRequest = (row: unknown) => decodeFields(DesktopQueryRequest, row);

export function decodeWork(params: unknown): Either.Either<Work, string> {
  const { type } = recordOrEmpty(params);
  if (typeof type === "string" && Object.hasOwn(WORK, type)) {
    return decodeFields(WORK[type as RequestType] as Schema.Schema<Work>, params);
  }
  return Either.left(
    `Unknown ${PROVIDER_NAMES[providerOf(params)]} request type: ${plainText(type)}`,
  );
}

/** Returns the record without unknown fields, or a text that says which fields are not valid. */
export function decodeFields<Value>(
  schema: Schema.Schema<Value>,
  value: unknown,
): Either.Either<Value, string> {
  return Either.mapLeft(Schema.decodeUnknownEither(schema, { errors: "all" })(value), (error) => {
    const faults = ParseResult.ArrayFormatter.formatErrorSync(error).map(
      ({ _tag, path }) =>
        `${path.join(".") || "the record"} is ${_tag === "Missing" ? "missing" : "not valid"}`,
    );
    return [...new Set(faults)].join(", ");
  });
}
