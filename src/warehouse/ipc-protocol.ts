/**
 * The messages between the main process and the warehouse process. The main process requests
 * warehouse work through the RPC group. The warehouse process requests tokens and the browser
 * through the auth bridge, a message port of its own. The rows of a query travel through neither.
 */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { QueryAuthError, QueryFailed } from "../contract/desktop-contract/errors.ts";
import {
  BigQueryProjectList,
  BigQuerySchemaScanParams,
  DatabricksCatalogList,
  DatabricksSchemaList,
  DatabricksWarehouseList,
  SchemaScanResult,
  SnowflakeMetadata,
  SnowflakeSchemaScanParams,
} from "../contract/desktop-contract/warehouse.ts";

const OptionalString = Schema.optional(Schema.String);

export const SnowflakeQueryParams = Schema.Struct({
  account: Schema.String,
  warehouse: Schema.String,
  database: OptionalString,
  role: OptionalString,
  sql: Schema.String,
});
export type SnowflakeQueryParams = typeof SnowflakeQueryParams.Type;

export const BigQueryQueryParams = Schema.Struct({
  projectId: Schema.String,
  location: Schema.String,
  sql: Schema.String,
});
export type BigQueryQueryParams = typeof BigQueryQueryParams.Type;

export const DatabricksConnectionParams = Schema.Struct({
  host: Schema.String,
  httpPath: Schema.String,
  catalog: OptionalString,
  schema: OptionalString,
});
export type DatabricksConnectionParams = typeof DatabricksConnectionParams.Type;

export const DatabricksQueryParams = Schema.Struct({
  ...DatabricksConnectionParams.fields,
  sql: Schema.String,
});
export type DatabricksQueryParams = typeof DatabricksQueryParams.Type;

export const ExecuteWarehouseQueryRequest = <Params>(params: Schema.Schema<Params>) =>
  Schema.Struct({
    /** The id by which `CancelQueryRequest` names this query. */
    requestId: Schema.String,
    params,
    /** Where the result goes: a presigned URL, or a URI of the local cache. */
    uploadUrl: Schema.String,
    /** The cache key for a local copy of a result that is uploaded. Absent: no copy. */
    localCacheKey: OptionalString,
    /**
     * The user cancelled before this request was sent. The warehouse process then cancels the
     * statement as soon as the warehouse has given it an id.
     */
    initialCancelPending: Schema.Boolean,
  });
export type ExecuteWarehouseQueryRequest<Params> = ReturnType<
  typeof ExecuteWarehouseQueryRequest<Params>
>["Type"];

export const CancelQueryRequest = Schema.Struct({ requestId: Schema.String });

/** The cloud's request that needs a sign-in. Both fields are absent when the window asks. */
export const SignInPurpose = Schema.Struct({
  requestId: OptionalString,
  requestType: OptionalString,
});
export type SignInPurpose = typeof SignInPurpose.Type;

/** `refused` is the access token that BigQuery has just rejected, if there is one. */
export const GoogleTokenRequest = Schema.Struct({
  ...SignInPurpose.fields,
  refused: OptionalString,
});
export type GoogleTokenRequest = typeof GoogleTokenRequest.Type;

export const BigQuerySchemaScanRequest = Schema.Struct({
  ...SignInPurpose.fields,
  params: BigQuerySchemaScanParams,
});
export type BigQuerySchemaScanRequest = typeof BigQuerySchemaScanRequest.Type;

export const PingResponse = Schema.Struct({ pong: Schema.String, uptimeMs: Schema.Number });

export const ResultField = Schema.Struct({
  name: Schema.String,
  /** A PostgreSQL type OID. */
  dataTypeID: Schema.Number,
  /** What the warehouse itself calls the type. */
  nativeType: OptionalString,
});
export type ResultField = typeof ResultField.Type;

/** What the main process learns about a query after its Parquet file is uploaded. */
export const ExecuteWarehouseQueryResult = Schema.Struct({
  fields: Schema.Array(ResultField),
  rowCount: Schema.Number,
  /** SHA-256 of the file, in lower-case hexadecimal. */
  checksum: Schema.String,
  sizeBytes: Schema.Number,
});
export type ExecuteWarehouseQueryResult = typeof ExecuteWarehouseQueryResult.Type;

export class QueryCancelled extends Schema.TaggedError<QueryCancelled>()("QueryCancelled", {
  message: Schema.String,
}) {}

/** Part of the protocol, but never sent: when a warehouse times out, we send `QueryFailed`. */
export class QueryTimeout extends Schema.TaggedError<QueryTimeout>()("QueryTimeout", {
  message: Schema.String,
  timeoutMs: Schema.optional(Schema.Number),
}) {}

export class UploadFailed extends Schema.TaggedError<UploadFailed>()("UploadFailed", {
  message: Schema.String,
  /** HTTP status of the storage's response. Absent if there was no response. */
  status: Schema.optional(Schema.Number),
  body: OptionalString,
}) {}

/** Every error with which the warehouse process itself answers a query. */
const QueryError = Schema.Union(
  QueryAuthError,
  QueryCancelled,
  QueryFailed,
  QueryTimeout,
  UploadFailed,
);
export const isQueryError = Schema.is(QueryError);

const error = Schema.Union(QueryAuthError, QueryFailed);
const execution = <Params>(params: Schema.Schema<Params>) => ({
  payload: ExecuteWarehouseQueryRequest(params),
  success: ExecuteWarehouseQueryResult,
  error: QueryError,
});

export const WarehouseRpcGroup = RpcGroup.make(
  Rpc.make("Ping", { payload: { message: Schema.String }, success: PingResponse }),

  Rpc.make("ExecuteSnowflakeQuery", execution(SnowflakeQueryParams)),
  Rpc.make("CancelSnowflakeQuery", { payload: CancelQueryRequest }),
  Rpc.make("ExecuteSnowflakeSchemaScan", {
    payload: SnowflakeSchemaScanParams,
    success: SchemaScanResult,
    error,
  }),
  Rpc.make("DiscoverSnowflakeMetadata", {
    payload: { account: Schema.String },
    success: SnowflakeMetadata,
    error,
  }),
  Rpc.make("TestSnowflakeConnection", { payload: SnowflakeQueryParams, error }),

  Rpc.make("ExecuteBigQueryQuery", execution(BigQueryQueryParams)),
  Rpc.make("CancelBigQueryQuery", { payload: CancelQueryRequest }),
  Rpc.make("ExecuteBigQuerySchemaScan", {
    payload: BigQuerySchemaScanRequest,
    success: SchemaScanResult,
    error,
  }),
  Rpc.make("ListBigQueryProjects", { payload: {}, success: BigQueryProjectList, error }),
  Rpc.make("TestBigQueryConnection", { payload: { params: BigQueryQueryParams }, error }),

  Rpc.make("ExecuteDatabricksQuery", execution(DatabricksQueryParams)),
  Rpc.make("CancelDatabricksQuery", { payload: CancelQueryRequest }),
  Rpc.make("ExecuteDatabricksSchemaScan", {
    payload: { params: DatabricksConnectionParams },
    success: SchemaScanResult,
    error,
  }),
  Rpc.make("ListDatabricksWarehouses", {
    payload: { host: Schema.String },
    success: DatabricksWarehouseList,
    error,
  }),
  Rpc.make("ListDatabricksCatalogs", {
    payload: { host: Schema.String },
    success: DatabricksCatalogList,
    error,
  }),
  Rpc.make("ListDatabricksSchemas", {
    payload: { host: Schema.String, catalog: Schema.String },
    success: DatabricksSchemaList,
    error,
  }),
  Rpc.make("TestDatabricksConnection", { payload: DatabricksQueryParams, error }),
);

/** Brings the auth bridge's port, in reply to the warehouse process's first message. */
export const AuthBridgePortHandoff = { kind: "auth-bridge-port" } as const;

export const AuthBridgeRequest = Schema.Struct({
  id: Schema.String,
  op: Schema.String,
  args: Schema.optional(Schema.Unknown),
});
export type AuthBridgeRequest = typeof AuthBridgeRequest.Type;

export type AuthBridgeResponse =
  | { readonly id: string; readonly ok: true; readonly result?: unknown }
  | {
      readonly id: string;
      readonly ok: false;
      readonly error: { readonly message: string; readonly name?: string };
    };

export interface AuthBridgePolicyUpdate {
  readonly kind: "auth-bridge-policy-update";
  readonly policy: { readonly externalAuthBrowserSuppressed: boolean };
}

export const OpenAuthBrowserRequest = Schema.Struct({
  url: Schema.String,
  provider: Schema.Literal("snowflake", "bigquery", "databricks"),
  /** The part of the application that opens the browser. Only for the log. */
  source: Schema.String,
  ...SignInPurpose.fields,
  host: OptionalString,
});
export type OpenAuthBrowserRequest = typeof OpenAuthBrowserRequest.Type;

export type OpenAuthBrowserAnswer =
  | { readonly opened: true }
  | { readonly opened: false; readonly reason: "external_browser_auth_suppressed" };

/** Only an error's message and name cross the bridge, so `isBrowserSuppressed` checks the name. */
export class ExternalAuthBrowserSuppressedError extends Schema.TaggedError<ExternalAuthBrowserSuppressedError>()(
  "ExternalAuthBrowserSuppressedError",
  { message: Schema.String },
) {}

export const isBrowserSuppressed = (failure: unknown): boolean =>
  failure instanceof Error && failure.name === ExternalAuthBrowserSuppressedError._tag;

export const DatabricksStoredToken = Schema.Struct({
  accessToken: Schema.String,
  refreshToken: OptionalString,
  scopes: Schema.optional(Schema.Array(Schema.String)),
  clientId: OptionalString,
  /** "fallback" if the workspace gave the application only limited rights. */
  provenance: OptionalString,
});
export type DatabricksStoredToken = typeof DatabricksStoredToken.Type;

export interface DatabricksTokenView extends DatabricksStoredToken {
  /** In seconds since the epoch. 0 if the token does not say. */
  readonly expirationTime: number;
  readonly hasExpired: boolean;
}

export type DatabricksAccessToken = Pick<DatabricksStoredToken, "accessToken" | "provenance">;

const Host = Schema.Struct({ host: Schema.String });
export const DatabricksTokenRequest = Schema.Struct({
  ...Host.fields,
  /** True if the user asked in the window, false for work from the cloud. */
  isFromWindow: Schema.optional(Schema.Boolean),
});
export type DatabricksTokenRequest = typeof DatabricksTokenRequest.Type;
export const DatabricksTokenRemoval = Schema.Struct({
  ...Host.fields,
  /** True: delete only the access token, and keep the refresh token that can renew it. */
  isRenewable: Schema.optional(Schema.Boolean),
});
const Key = Schema.Struct({ key: Schema.String });

/** The operations of the auth bridge, with the arguments of each. */
export const AuthBridgeArguments = {
  readToken: Host,
  persistToken: Schema.Struct({ ...Host.fields, token: DatabricksStoredToken }),
  clearToken: DatabricksTokenRemoval,
  ensureAccessToken: DatabricksTokenRequest,
  ensureBigQueryAccessToken: GoogleTokenRequest,
  openAuthBrowser: Schema.Struct({ request: OpenAuthBrowserRequest }),
  snowflakeCredRead: Key,
  snowflakeCredWrite: Schema.Struct({ ...Key.fields, value: Schema.String }),
  snowflakeCredRemove: Key,
  snowflakeCredClear: Schema.Struct({}),
};
export type AuthBridgeOp = keyof typeof AuthBridgeArguments;
export type AuthBridgeArguments<Op extends AuthBridgeOp> = (typeof AuthBridgeArguments)[Op]["Type"];

export interface AuthBridgeResults {
  readToken: DatabricksTokenView | null;
  persistToken: void;
  clearToken: void;
  ensureAccessToken: DatabricksAccessToken;
  ensureBigQueryAccessToken: { readonly accessToken: string };
  openAuthBrowser: OpenAuthBrowserAnswer;
  snowflakeCredRead: string | null;
  snowflakeCredWrite: void;
  snowflakeCredRemove: void;
  snowflakeCredClear: void;
}
