/**
 * Implements the operations that the page calls over its RPC port. The log gets the cause of an
 * error, and the page gets a reason that it can act on. A handler must do its work inside the
 * effect that it returns, because the server calls handlers before it is the request's turn.
 */
import { type Cause, Effect } from "effect";
import { DcpError, DesktopStateError } from "../../contract/desktop-contract/errors.ts";
import type { DesktopInfoSchema } from "../../contract/desktop-contract/files.ts";
import type { CodeIndexingRunSchema } from "../../contract/desktop-contract/local-agent.ts";
import type { DcpPluginListSchema } from "../../contract/desktop-contract/plugins.ts";
import { DesktopRpcGroup } from "../../contract/desktop-contract/rpc-group.ts";
import type {
  DesktopNotificationSchema,
  ZeroAuthInputSchema,
} from "../../contract/desktop-contract/sign-in.ts";
import type { DesktopUpdateState } from "../../contract/desktop-contract/updates.ts";
import type {
  SchemaScanResult,
  SnowflakeMetadata,
  SnowflakeSchemaScanParams,
} from "../../contract/desktop-contract/warehouse.ts";
import { logWarehouseFailure } from "../../warehouse/failure-log.ts";
import { DesktopClerkBridge } from "../identity-tokens/clerk-bridge.ts";
import { mapLocalCacheReadError, mapWarehouseRpcError } from "./error-mapping.ts";
import { DesktopUpdateHub } from "./update-hub.ts";

/** What the operations need from the rest of the application. */
export interface DesktopRpcServices {
  readonly getInfo: () => typeof DesktopInfoSchema.Type;
  readonly getUpdateState: () => Promise<DesktopUpdateState>;
  readonly readLocalCacheFile: (uri: string) => Promise<Uint8Array>;
  /** Loads the warehouse host on first use. */
  readonly getWarehouseHost: () => Promise<WarehouseDiscovery>;
  readonly listDcpPlugins: () => Promise<typeof DcpPluginListSchema.Type>;
  readonly isAutoSyncEnabled: () => boolean;
  readonly setAutoSyncEnabled: (enabled: boolean) => Promise<void>;
  readonly getCodeIndexingRun: (
    runKey: string,
  ) => Promise<typeof CodeIndexingRunSchema.Type | null>;
  readonly showNotification: (notice: typeof DesktopNotificationSchema.Type) => void;
  readonly initDesktopZero: (signIn: typeof ZeroAuthInputSchema.Type) => void;
}

export interface WarehouseDiscovery {
  readonly discoverSnowflakeMetadataViaChild: (
    account: string,
  ) => Promise<typeof SnowflakeMetadata.Type>;
  readonly executeSnowflakeSchemaScan: (
    params: typeof SnowflakeSchemaScanParams.Type,
  ) => Promise<typeof SchemaScanResult.Type>;
}

export const layerDesktopRpcHandlers = (services: DesktopRpcServices) =>
  DesktopRpcGroup.toLayer(
    Effect.gen(function* () {
      const clerkBridge = yield* DesktopClerkBridge;
      const updateHub = yield* DesktopUpdateHub;

      const attempt = <A>(work: () => A | Promise<A>) => Effect.tryPromise(async () => work());
      const logFailure =
        (name: string) =>
        <A>(work: Effect.Effect<A, Cause.UnknownException>) =>
          Effect.tapError(work, ({ error }) =>
            Effect.logWarning(`[desktop-rpc] ${name} failed`, error),
          );
      const askWarehouse = <A>(name: string, ask: (host: WarehouseDiscovery) => Promise<A>) =>
        attempt(services.getWarehouseHost).pipe(
          Effect.withSpan("desktop.rpc.getWarehouseHost"),
          Effect.flatMap((host) => attempt(() => ask(host))),
          Effect.tapError(({ error }) =>
            Effect.sync(() => logWarehouseFailure("warn", `[desktop-rpc] ${name} failed`, error)),
          ),
          Effect.mapError(({ error }) => mapWarehouseRpcError(error)),
        );
      const stateError = (message: string) => () => new DesktopStateError({ message });

      return {
        GetBridgeMeta: () =>
          Effect.succeed({ apiVersion: 1, capabilities: [...DesktopRpcGroup.requests.keys()] }),
        GetInfo: () => Effect.sync(services.getInfo),
        GetUpdateState: () => Effect.promise(services.getUpdateState),
        ReadLocalCacheFile: ({ uri }) =>
          attempt(() => services.readLocalCacheFile(uri)).pipe(
            logFailure("read-local-cache-file"),
            Effect.mapError(({ error }) => mapLocalCacheReadError(error)),
            Effect.withSpan("desktop.rpc.readLocalCacheFile"),
          ),
        SnowflakeDiscover: ({ account }) =>
          askWarehouse("snowflake-discover", (host) =>
            host.discoverSnowflakeMetadataViaChild(account),
          ).pipe(Effect.withSpan("desktop.rpc.snowflakeDiscover")),
        SnowflakeSchemaScan: (params) =>
          askWarehouse("snowflake-schema-scan", (host) =>
            host.executeSnowflakeSchemaScan(params),
          ).pipe(Effect.withSpan("desktop.rpc.snowflakeSchemaScan")),
        ListDcpPlugins: () =>
          attempt(services.listDcpPlugins).pipe(
            logFailure("list-dcp-plugins"),
            Effect.mapError(
              () => new DcpError({ reason: "Failed", message: "Failed to list plugins" }),
            ),
            Effect.withSpan("desktop.rpc.listDcpPlugins"),
          ),
        "autoSyncPref.get": () =>
          attempt(() => ({ autoSyncEnabled: services.isAutoSyncEnabled() })).pipe(
            logFailure("auto-sync-pref.get"),
            Effect.mapError(stateError("Failed to read auto-sync preference")),
          ),
        "autoSyncPref.set": ({ autoSyncEnabled }) =>
          attempt(() => services.setAutoSyncEnabled(autoSyncEnabled)).pipe(
            logFailure("auto-sync-pref.set"),
            Effect.mapError(stateError("Failed to save auto-sync preference")),
            Effect.withSpan("desktop.rpc.autoSyncPref.set"),
          ),
        "codeIndexingRun.get": ({ runKey }) =>
          attempt(() => services.getCodeIndexingRun(runKey)).pipe(
            logFailure("codeIndexingRun.get"),
            Effect.mapError(stateError("Failed to read code-indexing run")),
          ),
        ShowNotification: (notice) => Effect.sync(() => services.showNotification(notice)),
        ZeroAuth: (signIn) => Effect.sync(() => services.initDesktopZero(signIn)),
        WatchUpdateState: () => updateHub.changes,
        WatchClerkTokenRequests: () => clerkBridge.requests,
        SubmitClerkToken: (answer) => clerkBridge.submitToken(answer),
      };
    }),
  );
