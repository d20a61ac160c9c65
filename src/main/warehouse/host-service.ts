/**
 * Creates the warehouse host, with the sign-ins and crash reports that it needs from the
 * application.
 */
import { join } from "node:path";
import type { Desktop } from "../../platform/desktop.ts";
import { WAREHOUSE_PROCESS_TAG } from "../../warehouse/host/exit-report.ts";
import {
  disposeWarehouseHost,
  setUpWarehouseHost,
  startWarehouseChild,
  type WarehouseOperations,
  warehouseOperations,
} from "../../warehouse/host/warehouse-host.ts";
import {
  isExternalAuthBrowserSuppressed,
  onExternalAuthBrowserSuppressedChange,
} from "../../warehouse/preferences/sign-in-browser.ts";
import { ensureBigQueryAccessToken } from "../../warehouse/sign-in/bigquery.ts";
import { openExternalAuthBrowser } from "../../warehouse/sign-in/browser-gate.ts";
import {
  DatabricksTokenStore,
  ensureDatabricksAccessToken,
} from "../../warehouse/sign-in/databricks.ts";
import { reportMessage } from "../instrumentation/crash-reports.ts";
import type { HelperHost } from "../services.ts";

export function createWarehouseHost(
  desktop: Desktop,
  mainScripts: string,
): HelperHost & WarehouseOperations {
  setUpWarehouseHost({
    desktop,
    script: join(mainScripts, "warehouseChild.js"),
    signIns: {
      ensureBigQueryAccessToken,
      ensureDatabricksAccessToken,
      DatabricksTokenStore,
      openExternalAuthBrowser,
      isExternalAuthBrowserSuppressed,
      onExternalAuthBrowserSuppressedChange,
    },
    reportExit: ({ message, ...extra }) =>
      reportMessage(message, { process: WAREHOUSE_PROCESS_TAG }, extra),
  });
  return { ...warehouseOperations, start: startWarehouseChild, dispose: disposeWarehouseHost };
}
