/**
 * The names of all channels between the window and the main process. This file has only plain data
 * and no imports, because the window's bridge script contains it.
 */

/** The page sends a request, and the main process answers. */
export const DesktopInvokeChannels = {
  getInfo: "desktop:get-info",
  getAnalytics: "desktop:get-analytics",
  selectFolder: "desktop:select-folder",
  selectDcpCsvFile: "desktop:select-dcp-csv-file",
  bindLocalCsvDataset: "desktop:bind-local-csv-dataset",
  bindDcpCsvNode: "desktop:bind-dcp-csv-node",
  prepareLocalContextFile: "desktop:prepare-local-context-file",
  prepareSqlHistoryZip: "desktop:prepare-sql-history-zip",
  openExternalUrl: "desktop:open-external-url",
  captureGetStartedClicked: "desktop:capture-get-started-clicked",
  getFreshDesktopAuthRequired: "desktop:get-fresh-desktop-auth-required",
  localAgentGetProviderStatus: "desktop:local-agent-provider-status",
  localAgentGetProviderAuthMethods: "desktop:local-agent-provider-auth-methods",
  localAgentGetConnectionInfo: "desktop:local-agent-connection-info",
  localAgentStopStream: "desktop:local-agent-stop-stream",
  codeIndexingRunGet: "desktop:code-indexing-run-get",
  codeIndexingRunMarkStarted: "desktop:code-indexing-run-mark-started",
  codeIndexingRunMarkAccepted: "desktop:code-indexing-run-mark-accepted",
  codeIndexingRunClear: "desktop:code-indexing-run-clear",
  localAgentGetResolvedModel: "desktop:local-agent-resolved-model",
  localAgentStartProviderOauth: "desktop:local-agent-provider-oauth-authorize",
  localAgentCompleteProviderOauth: "desktop:local-agent-provider-oauth-callback",
  localAgentSetProviderApiKey: "desktop:local-agent-provider-api-key-set",
  localAgentRemoveProviderAuth: "desktop:local-agent-provider-auth-remove",
  localAgentGetProviderMode: "desktop:local-agent-provider-mode-get",
  localAgentSetProviderMode: "desktop:local-agent-provider-mode-set",
  listDcpLocalSecrets: "desktop:dcp-local-secrets-list",
  upsertDcpLocalSecret: "desktop:dcp-local-secret-upsert",
  setDcpSecretHostApproval: "desktop:dcp-secret-host-approval-set",
  removeDcpLocalSecret: "desktop:dcp-local-secret-remove",
  buildDcpPlugin: "desktop:dcp-build-plugin",
  validateDcpPlugin: "desktop:dcp-validate-plugin",
  installDcpPlugin: "desktop:dcp-install-plugin",
  previewDcpPluginUpdate: "desktop:dcp-preview-plugin-update",
  uninstallDcpPlugin: "desktop:dcp-uninstall-plugin",
  deleteDraftDcpPlugin: "desktop:dcp-delete-draft-plugin",
  getDcpPluginDefinition: "desktop:dcp-get-plugin-definition",
  executeDcpPluginInSandbox: "desktop:dcp-execute-plugin-sandbox",
  executeLocalDcpNode: "desktop:dcp-execute-local-node",
  listDcpPluginPermissions: "desktop:dcp-list-plugin-permissions",
  grantDcpPluginPermission: "desktop:dcp-grant-plugin-permission",
  revokeDcpPluginPermission: "desktop:dcp-revoke-plugin-permission",
  getDcpAuditLog: "desktop:dcp-get-audit-log",
  listDcpPlugins: "desktop:dcp-list-plugins",
  setDcpPluginPinned: "desktop:dcp-set-plugin-pinned",
  setDcpPluginEnabled: "desktop:dcp-set-plugin-enabled",
  rollbackDcpPlugin: "desktop:dcp-rollback-plugin",
  createRepoArchive: "desktop:create-repo-archive",
  uploadRepoArchive: "desktop:upload-repo-archive",
  readLocalCacheFile: "desktop:read-local-cache-file",
  readLocalCacheFileRange: "desktop:read-local-cache-file-range",
  snowflakeDiscover: "desktop:snowflake-discover",
  snowflakeSchemaScan: "desktop:snowflake-schema-scan",
  bigquerySchemaScan: "desktop:bigquery-schema-scan",
  bigqueryListProjects: "desktop:bigquery-list-projects",
  bigquerySignOut: "desktop:bigquery-sign-out",
  databricksListWarehouses: "desktop:databricks-list-warehouses",
  databricksSignOut: "desktop:databricks-sign-out",
  databricksListCatalogs: "desktop:databricks-list-catalogs",
  databricksListSchemas: "desktop:databricks-list-schemas",
  getUpdateState: "desktop:get-update-state",
  checkForUpdates: "desktop:check-for-updates",
  retryUpdate: "desktop:retry-update",
  installUpdate: "desktop:install-update",
  deferUpdate: "desktop:defer-update",
  autoSyncPrefGet: "desktop:auto-sync-pref-get",
  autoSyncPrefSet: "desktop:auto-sync-pref-set",
  localDesktopSourceStateGet: "desktop:local-desktop-source-state-get",
  localDesktopSourceStateSet: "desktop:local-desktop-source-state-set",
  localDesktopSourceStateMigrationDismiss: "desktop:local-desktop-source-state-migration-dismiss",
  externalAuthBrowserPrefGet: "desktop:external-auth-browser-pref-get",
  externalAuthBrowserPrefSet: "desktop:external-auth-browser-pref-set",
  desktopFontSizePrefGet: "desktop:font-size-pref-get",
  desktopFontSizePrefSet: "desktop:font-size-pref-set",
  setAppBadgeCount: "desktop:set-app-badge-count",
  getDevFrontendOrigin: "desktop:get-dev-frontend-origin",
  restartApp: "desktop:restart-app",
} as const;

/** The page sends a message, and gets no answer. */
export const DesktopSendChannels = {
  zeroAuth: "desktop:zero-auth",
  updateClerkToken: "desktop:update-clerk-token",
  markOrgSwitchInFlight: "desktop:mark-org-switch-in-flight",
  stopZero: "desktop:stop-zero",
  markFreshDesktopAuthRequired: "desktop:mark-fresh-desktop-auth-required",
  clerkTokenResponse: "desktop:clerk-token-response",
  showNotification: "desktop:show-notification",
  updateDeveloperToolsAccess: "desktop:update-developer-tools-access",
  updatePiHarnessFlag: "desktop:update-pi-harness-flag",
} as const;

/** The main process sends a message to the page. */
export const DesktopEventChannels = {
  requestClerkToken: "desktop:request-clerk-token",
  updateState: "desktop:update-state",
  notificationClicked: "desktop:notification-clicked",
  autoSyncEnabledChanged: "desktop:auto-sync-enabled-changed",
  localDesktopSourceStateChanged: "desktop:local-desktop-source-state-changed",
  externalAuthBrowserSuppressedChanged: "desktop:external-auth-browser-suppressed-changed",
} as const;

/** The page requests a message port for the desktop RPC, and may add a request id. */
export const RPC_PORT_REQUEST_CHANNEL = "desktop:rpc-port-request";
/** The main process sends the port to the page, together with null or `{ requestId }`. */
export const RPC_PORT_CHANNEL = "desktop:rpc-port";
/** Lets developers test the agent runtime. The page API has no function for it. */
export const TEST_LOCAL_AGENT_CHANNEL = "desktop:test-local-agent";
