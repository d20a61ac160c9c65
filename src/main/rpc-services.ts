/** What the operations on the page's RPC port get from the rest of the application. */
import type { DesktopRpcServices } from "./rpc-port/operations.ts";
import { readLocalCacheFile } from "./local-cache-reads.ts";
import type { ShellState } from "./shell-state.ts";
import { IDLE_UPDATE_STATE } from "./updates/update-hub.ts";

export function createRpcServices({ desktop, settings, services }: ShellState): DesktopRpcServices {
  const { app } = desktop;
  return {
    getInfo: () => ({
      platform: process.platform,
      arch: process.arch,
      version: app.version,
      desktopProtocol: settings.urlScheme,
    }),
    getUpdateState: async () => services.updater.loaded?.getState() ?? IDLE_UPDATE_STATE,
    readLocalCacheFile: (uri) => readLocalCacheFile(uri, app.folders.userData),
    getWarehouseHost: notBuilt,
    listDcpPlugins: notBuilt,
    isAutoSyncEnabled: notBuilt,
    setAutoSyncEnabled: notBuilt,
    getCodeIndexingRun: notBuilt,
    showNotification: notBuilt,
    initDesktopZero: notBuilt,
  };
}

function notBuilt(): never {
  throw new Error("This part of the desktop is not built yet");
}
