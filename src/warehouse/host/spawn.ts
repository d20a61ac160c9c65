/** Starts a warehouse process, logs its output, and opens its auth bridge. */
import { cutUrlParameters } from "../../base/log-redaction.ts";
import {
  claimPrivateTemporaryFolder,
  PRIVATE_TEMPORARY_FOLDER_VARIABLE,
} from "../../base/private-temporary-folder.ts";
import { helperEnvironment, logHelper } from "../../contract/helper-transport/helper-start.ts";
import { LOCAL_CACHE_FOLDER_VARIABLE, localCacheFolder } from "../../contract/local-cache.ts";
import type { App, Desktop, HelperProcess } from "../../platform/desktop.ts";
import { AuthBridgePortHandoff } from "../ipc-protocol.ts";
import type { AuthBridgeServer } from "./auth-bridge-server.ts";
import type { WarehouseChildLifecycle } from "./child-lifecycle.ts";
import {
  describeAbnormalExit,
  WAREHOUSE_PROCESS_TAG,
  type WarehouseChildExitReport,
} from "./exit-report.ts";

export interface SpawnOptions {
  readonly desktop: Pick<Desktop, "app" | "startHelper" | "createPortPair">;
  /** The path of the warehouse process's program. */
  readonly script: string;
  readonly reportExit: (report: WarehouseChildExitReport) => void;
}

/** Throws if the process was restarted too often within the last minute. */
export function spawnWarehouseChild(
  { desktop, script, reportExit }: SpawnOptions,
  lifecycle: WarehouseChildLifecycle["Type"],
  bridgeServer: AuthBridgeServer["Type"],
): HelperProcess {
  lifecycle.recordSpawnAndAssertAllowed();
  const env = warehouseChildEnv(desktop.app);
  const child = desktop.startHelper({ script, serviceName: "Kelto Warehouse Driver", env });
  logWhatHappens(child);
  child.on("spawn", () => lifecycle.spawned(child));
  child.on("exit", () => lifecycle.exited(child));
  void describeAbnormalExit(child).then((report) => report && reportExit(report));

  const [ours, theirs] = desktop.createPortPair();
  lifecycle.trackBridge(child, bridgeServer.open(ours));
  const stopWaiting = child.on("message", () => {
    stopWaiting();
    child.postMessage(AuthBridgePortHandoff, [theirs]);
    console.log("[warehouse-host] Auth bridge port handed off to child");
  });
  return child;
}

/**
 * Passes on all environment variables of the main process, because the vendors' libraries read
 * proxies and certificates from them.
 */
function warehouseChildEnv(app: App): Record<string, string> {
  return {
    ...(process.env as Record<string, string>),
    ...helperEnvironment(app, WAREHOUSE_PROCESS_TAG),
    [LOCAL_CACHE_FOLDER_VARIABLE]: localCacheFolder(process.env, app.folders.userData),
    [PRIVATE_TEMPORARY_FOLDER_VARIABLE]: claimPrivateTemporaryFolder(),
  };
}

function logWhatHappens(child: HelperProcess): void {
  logHelper(child, "warehouse");
  child.stderr?.setEncoding("utf8").on("data", (chunk: string) => {
    console.error(`[warehouse-child] ${cutUrlParameters(chunk).replace(/\n$/, "")}`);
  });
  child.on("exit", (code) => console.log(`[warehouse-host] child exited with code=${code}`));
}
