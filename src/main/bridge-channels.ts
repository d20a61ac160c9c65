/** Registers the handlers of all bridge channels, through which the page calls the main process. */
import { openLocalCsvRegistry } from "../shared/local-csv-registry.ts";
import { registerAppChannels } from "./app-channels.ts";
import { registerImportChannels } from "./imports/import-channels.ts";
import { createPickedFolders } from "./imports/picked-folders.ts";
import { registerLocalAgentChannels } from "./local-agent/channels.ts";
import { registerLocalCacheChannels } from "./local-cache/local-cache-reads.ts";
import { registerLocalSecretChannels } from "./plugins/local-secret-channels.ts";
import { registerPermissionChannels } from "./plugins/permission-channels.ts";
import { registerPluginChannels } from "./plugins/plugin-channels.ts";
import { registerRepoArchiveChannels } from "./repo-archives/archive-channels.ts";
import { registerCodeIndexingChannels } from "./repo-archives/code-indexing-channels.ts";
import type { ShellState } from "./shell-state.ts";
import { registerUpdateChannels } from "./updates/update-channels.ts";
import { registerCloudWorkChannels } from "./warehouse/cloud-work-channels.ts";
import { registerWarehouseDiscoveryChannels } from "./warehouse/discovery-channels.ts";
import { registerPreferenceChannels } from "./warehouse/preference-channels.ts";
import { registerWindowChannels } from "./window/window-channels.ts";

export function registerBridgeChannels(shell: ShellState): void {
  const { app, pageChannels, secretStorage } = shell.desktop;
  const userDataFolder = app.folders.userData;
  const picked = createPickedFolders();

  registerAppChannels(shell);
  registerImportChannels(shell, picked, openLocalCsvRegistry({ userDataFolder, secretStorage }));
  registerLocalAgentChannels(shell);
  registerLocalCacheChannels(pageChannels, userDataFolder);
  registerWindowChannels(shell);
  registerCodeIndexingChannels(pageChannels, userDataFolder);
  registerRepoArchiveChannels(pageChannels, picked);
  registerUpdateChannels(shell);
  registerWarehouseDiscoveryChannels(pageChannels, () => shell.services.warehouseHost.load());
  registerCloudWorkChannels(shell);
  registerPreferenceChannels(shell.desktop);
  registerPluginChannels(pageChannels);
  registerLocalSecretChannels(shell);
  registerPermissionChannels(pageChannels);
}
