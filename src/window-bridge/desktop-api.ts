/**
 * Creates the page API `halvex.desktop`, through which the web application uses the main process.
 * It only turns function calls into messages. The main process checks every message.
 */
import {
  DesktopEventChannels,
  DesktopInvokeChannels,
  DesktopSendChannels,
  RPC_PORT_REQUEST_CHANNEL,
} from "../contract/desktop-contract/channels.ts";
import type { Bridge } from "./page-bridge-members.ts";

/** @public */
export type DesktopApi = ReturnType<typeof createDesktopApi>;

export function createDesktopApi(bridge: Bridge) {
  /**
   * Sends only the first `argumentCount` arguments. Otherwise a page that uses an API function as a
   * click handler would also send the click event.
   */
  const request =
    (key: keyof typeof DesktopInvokeChannels, argumentCount = 1) =>
    (...values: unknown[]) =>
      bridge.invoke(DesktopInvokeChannels[key], ...values.slice(0, argumentCount));
  const ask = (key: keyof typeof DesktopInvokeChannels) => request(key, 0);
  const tell =
    (key: keyof typeof DesktopSendChannels, argumentCount = 1) =>
    (...values: unknown[]) =>
      bridge.send(DesktopSendChannels[key], ...values.slice(0, argumentCount));
  const subscribe =
    (key: keyof typeof DesktopEventChannels) => (callback: (payload: unknown) => void) =>
      bridge.on(DesktopEventChannels[key], ({ values }) => callback(values[0]));
  const sendFile =
    (key: "prepareLocalContextFile" | "prepareSqlHistoryZip", adjective: string) =>
    async (file: File) => {
      const sourcePath = await bridge.pathOfFile(file);
      if (sourcePath === "") throw new FilePathResolutionError(adjective);
      const displayName = file.name === "" ? undefined : file.name;
      return bridge.invoke(DesktopInvokeChannels[key], { sourcePath, displayName });
    };

  const authCorrelationId = pageArgument(bridge, "--desktop-auth-correlation-id=");
  const values = {
    isDesktop: true,
    defaultCallbackUrl: pageArgument(bridge, "--desktop-callback-url=") ?? "halvex://auth-callback",
    authCorrelationId,
  };
  const members = {
    getInfo: ask("getInfo"),
    getAnalytics: ask("getAnalytics"),
    selectFolder: ask("selectFolder"),
    selectDcpCsvFile: ask("selectDcpCsvFile"),
    bindLocalCsvDataset: request("bindLocalCsvDataset"),
    bindDcpCsvNode: request("bindDcpCsvNode"),
    prepareLocalContextFile: sendFile("prepareLocalContextFile", "dropped"),
    prepareSqlHistoryZip: sendFile("prepareSqlHistoryZip", "selected"),
    openExternalUrl: request("openExternalUrl"),
    captureGetStartedClicked: ask("captureGetStartedClicked"),
    markFreshDesktopAuthRequired: tell("markFreshDesktopAuthRequired", 0),
    markOrgSwitchInFlight: tell("markOrgSwitchInFlight", 0),
    getFreshDesktopAuthRequired: ask("getFreshDesktopAuthRequired"),
    localAgentGetProviderStatus: request("localAgentGetProviderStatus"),
    localAgentGetProviderAuthMethods: request("localAgentGetProviderAuthMethods"),
    localAgentGetConnectionInfo: ask("localAgentGetConnectionInfo"),
    localAgentStopStream: request("localAgentStopStream"),
    codeIndexingRun: {
      get: request("codeIndexingRunGet"),
      markStarted: request("codeIndexingRunMarkStarted"),
      markAccepted: request("codeIndexingRunMarkAccepted"),
      clear: request("codeIndexingRunClear"),
    },
    localAgentGetResolvedModel: ask("localAgentGetResolvedModel"),
    localAgentStartProviderOauth: request("localAgentStartProviderOauth"),
    localAgentCompleteProviderOauth: request("localAgentCompleteProviderOauth"),
    localAgentSetProviderApiKey: request("localAgentSetProviderApiKey"),
    localAgentRemoveProviderAuth: request("localAgentRemoveProviderAuth"),
    localAgentGetProviderMode: ask("localAgentGetProviderMode"),
    localAgentSetProviderMode: request("localAgentSetProviderMode"),
    listDcpLocalSecrets: ask("listDcpLocalSecrets"),
    upsertDcpLocalSecret: request("upsertDcpLocalSecret"),
    setDcpSecretHostApproval: request("setDcpSecretHostApproval"),
    removeDcpLocalSecret: request("removeDcpLocalSecret"),
    buildDcpPlugin: request("buildDcpPlugin"),
    validateDcpPlugin: request("validateDcpPlugin"),
    installDcpPlugin: request("installDcpPlugin"),
    previewDcpPluginUpdate: request("previewDcpPluginUpdate"),
    uninstallDcpPlugin: request("uninstallDcpPlugin"),
    deleteDraftDcpPlugin: request("deleteDraftDcpPlugin"),
    getDcpPluginDefinition: request("getDcpPluginDefinition"),
    executeDcpPluginInSandbox: request("executeDcpPluginInSandbox"),
    executeLocalDcpNode: request("executeLocalDcpNode"),
    listDcpPluginPermissions: request("listDcpPluginPermissions", 2),
    grantDcpPluginPermission: request("grantDcpPluginPermission"),
    revokeDcpPluginPermission: request("revokeDcpPluginPermission", 5),
    getDcpAuditLog: request("getDcpAuditLog"),
    listDcpPlugins: ask("listDcpPlugins"),
    setDcpPluginPinned: request("setDcpPluginPinned"),
    setDcpPluginEnabled: request("setDcpPluginEnabled"),
    rollbackDcpPlugin: request("rollbackDcpPlugin"),
    createRepoArchive: request("createRepoArchive"),
    uploadRepoArchive: request("uploadRepoArchive"),
    readLocalCacheFile: request("readLocalCacheFile"),
    readLocalCacheFileRange: request("readLocalCacheFileRange"),
    snowflakeDiscover: request("snowflakeDiscover"),
    snowflakeSchemaScan: request("snowflakeSchemaScan"),
    bigquerySchemaScan: request("bigquerySchemaScan"),
    bigqueryListProjects: ask("bigqueryListProjects"),
    bigquerySignOut: ask("bigquerySignOut"),
    databricksListWarehouses: request("databricksListWarehouses"),
    databricksSignOut: request("databricksSignOut"),
    databricksListCatalogs: request("databricksListCatalogs"),
    databricksListSchemas: request("databricksListSchemas"),
    getUpdateState: ask("getUpdateState"),
    checkForUpdates: ask("checkForUpdates"),
    retryUpdate: ask("retryUpdate"),
    installUpdate: ask("installUpdate"),
    deferUpdate: ask("deferUpdate"),
    onUpdateState: subscribe("updateState"),
    autoSyncPref: {
      get: ask("autoSyncPrefGet"),
      set: (autoSyncEnabled: boolean) => request("autoSyncPrefSet")({ autoSyncEnabled }),
      onChange: subscribe("autoSyncEnabledChanged"),
    },
    localDesktopSourceState: {
      get: ask("localDesktopSourceStateGet"),
      set: request("localDesktopSourceStateSet"),
      dismissLegacyAutoSyncMigration: ask("localDesktopSourceStateMigrationDismiss"),
      onChange: subscribe("localDesktopSourceStateChanged"),
    },
    externalAuthBrowserPref: {
      get: ask("externalAuthBrowserPrefGet"),
      set: (suppressed: boolean) => request("externalAuthBrowserPrefSet")({ suppressed }),
      onChange: subscribe("externalAuthBrowserSuppressedChanged"),
    },
    desktopFontSizePref: {
      get: ask("desktopFontSizePrefGet"),
      set: (defaultFontSize: number) => request("desktopFontSizePrefSet")({ defaultFontSize }),
    },
    sendZeroAuth: tell("zeroAuth"),
    updateClerkToken: tell("updateClerkToken"),
    updateDeveloperToolsAccess: tell("updateDeveloperToolsAccess"),
    updatePiHarnessFlag: tell("updatePiHarnessFlag"),
    stopZero: tell("stopZero", 0),
    onRequestClerkToken: (provideToken: () => unknown) =>
      bridge.on(DesktopEventChannels.requestClerkToken, () => void answerWithToken(provideToken)),
    showNotification: tell("showNotification"),
    setAppBadgeCount: (count: number) => request("setAppBadgeCount")({ count }),
    onNotificationClicked: subscribe("notificationClicked"),
    getDevFrontendOrigin: ask("getDevFrontendOrigin"),
    restartApp: ask("restartApp"),
    requestRpcPort: (requestId?: string) =>
      requestId === undefined
        ? bridge.send(RPC_PORT_REQUEST_CHANNEL)
        : bridge.send(RPC_PORT_REQUEST_CHANNEL, requestId),
  };

  async function answerWithToken(provideToken: () => unknown): Promise<void> {
    const token = await Promise.try(provideToken).catch(() => null);
    bridge.send(DesktopSendChannels.clerkTokenResponse, token);
  }

  return {
    ...values,
    ...members,
    meta: {
      apiVersion: 1,
      capabilities: [...Object.keys(values), ...Object.keys(members)],
      desktopAuthCallbackProtocolVersion: 1,
    },
  };
}

/** Thrown for a file that has no path on this computer, because the page itself created it. */
class FilePathResolutionError extends Error {
  readonly _tag = "FilePathResolutionError";
  override readonly name = "FilePathResolutionError";
  constructor(adjective: string) {
    super(`Could not resolve ${adjective} file path.`);
  }
}

function pageArgument(bridge: Bridge, prefix: string): string | undefined {
  const found = bridge.pageArguments.find((argument) => argument.startsWith(prefix));
  return found?.slice(prefix.length) || undefined;
}
