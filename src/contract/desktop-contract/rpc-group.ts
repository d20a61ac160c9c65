/** The operations of the page's message port. The page gets their names in this order. */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import {
  DcpError,
  DesktopFileError,
  DesktopStateError,
  QueryAuthError,
  QueryFailed,
} from "./errors.ts";
import { NonEmptyString, TextOrNull } from "./fields.ts";
import { DesktopInfoSchema } from "./files.ts";
import { CodeIndexingRunGetInputSchema, CodeIndexingRunSchema } from "./local-agent.ts";
import { DcpPluginListSchema } from "./plugins.ts";
import { AutoSyncPrefSchema } from "./preferences.ts";
import {
  DesktopBridgeMetaSchema,
  DesktopNotificationSchema,
  ZeroAuthInputSchema,
} from "./sign-in.ts";
import { DesktopUpdateStateSchema } from "./updates.ts";
import {
  SchemaScanResult,
  SnowflakeAccountSchema,
  SnowflakeMetadata,
  SnowflakeSchemaScanParams,
} from "./warehouse.ts";

const WarehouseError = Schema.Union(QueryAuthError, QueryFailed);

export const ClerkTokenRequestSchema = Schema.Struct({
  requestId: NonEmptyString,
  orgId: NonEmptyString,
});

export const SubmitClerkTokenInputSchema = Schema.Struct({
  ...ClerkTokenRequestSchema.fields,
  token: TextOrNull,
});

export const DesktopRpcGroup = RpcGroup.make(
  Rpc.make("GetBridgeMeta", { success: DesktopBridgeMetaSchema }),
  Rpc.make("GetInfo", { success: DesktopInfoSchema }),
  Rpc.make("GetUpdateState", { success: DesktopUpdateStateSchema }),
  Rpc.make("ReadLocalCacheFile", {
    payload: { uri: NonEmptyString },
    success: Schema.Uint8ArrayFromSelf,
    error: DesktopFileError,
  }),
  Rpc.make("SnowflakeDiscover", {
    payload: { account: SnowflakeAccountSchema },
    success: SnowflakeMetadata,
    error: WarehouseError,
  }),
  Rpc.make("SnowflakeSchemaScan", {
    payload: SnowflakeSchemaScanParams,
    success: SchemaScanResult,
    error: WarehouseError,
  }),
  Rpc.make("ListDcpPlugins", { success: DcpPluginListSchema, error: DcpError }),
  Rpc.make("autoSyncPref.get", { success: AutoSyncPrefSchema, error: DesktopStateError }),
  Rpc.make("autoSyncPref.set", { payload: AutoSyncPrefSchema, error: DesktopStateError }),
  Rpc.make("codeIndexingRun.get", {
    payload: CodeIndexingRunGetInputSchema,
    success: Schema.NullOr(CodeIndexingRunSchema),
    error: DesktopStateError,
  }),
  Rpc.make("ShowNotification", { payload: DesktopNotificationSchema }),
  Rpc.make("ZeroAuth", { payload: ZeroAuthInputSchema }),
  Rpc.make("WatchUpdateState", { success: DesktopUpdateStateSchema, stream: true }),
  Rpc.make("WatchClerkTokenRequests", { success: ClerkTokenRequestSchema, stream: true }),
  Rpc.make("SubmitClerkToken", { payload: SubmitClerkTokenInputSchema }),
);
