/** What the operations on the page's RPC port get from the rest of the application. */
import { IDLE_UPDATE_STATE } from "../contract/desktop-contract/updates.ts";
import { initDesktopZero } from "../warehouse/cloud-work/listening/listener.ts";
import { isAutoSyncEnabled, setAutoSyncEnabled } from "../warehouse/preferences/auto-sync.ts";
import { getDesktopInfo } from "./app-channels.ts";
import { readLocalCacheFile } from "./local-cache/local-cache-reads.ts";
import { listPlugins } from "./plugins/plugin-channels.ts";
import { getCodeIndexingRun } from "./repo-archives/code-indexing-runs.ts";
import type { DesktopRpcServices } from "./rpc-port/operations.ts";
import type { ShellState } from "./shell-state.ts";
import { showDesktopNotification } from "./window/notifications.ts";

export function createRpcServices(shell: ShellState): DesktopRpcServices {
  const { desktop, services } = shell;
  const { userData } = desktop.app.folders;
  return {
    getInfo: () => getDesktopInfo(shell),
    getUpdateState: async () => services.updater.loaded?.getState() ?? IDLE_UPDATE_STATE,
    readLocalCacheFile: (uri) => readLocalCacheFile(uri, userData),
    getWarehouseHost: () => services.warehouseHost.load(),
    listDcpPlugins: listPlugins,
    isAutoSyncEnabled,
    setAutoSyncEnabled,
    getCodeIndexingRun: async (runKey) => getCodeIndexingRun(userData, runKey),
    showNotification: (notice) => showDesktopNotification(shell, notice),
    initDesktopZero,
  };
}
