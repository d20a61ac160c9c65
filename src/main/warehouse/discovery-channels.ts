/**
 * Answers the page's questions while the user connects a warehouse. The page gets the warehouse
 * host's errors unchanged.
 */
import {
  BigQuerySchemaScanParams,
  DatabricksHostParams,
  DatabricksSchemaListParams,
  SnowflakeAccountSchema,
  SnowflakeSchemaScanParams,
} from "../../contract/desktop-contract/warehouse.ts";
import type { PageChannels } from "../../platform/desktop.ts";
import type { WarehouseOperations } from "../../warehouse/host/warehouse-host.ts";
import { handleRequest, NoPayload } from "../channels/channel-handlers.ts";

export function registerWarehouseDiscoveryChannels(
  channels: PageChannels,
  loadHost: () => Promise<WarehouseOperations>,
): void {
  handleRequest(channels, "snowflakeSchemaScan", SnowflakeSchemaScanParams, async (params) =>
    (await loadHost()).executeSnowflakeSchemaScan(params),
  );
  handleRequest(channels, "snowflakeDiscover", SnowflakeAccountSchema, async (account) =>
    (await loadHost()).discoverSnowflakeMetadataViaChild(account),
  );
  handleRequest(channels, "bigquerySchemaScan", BigQuerySchemaScanParams, async (params) =>
    (await loadHost()).executeBigQuerySchemaScanViaChild(params),
  );
  handleRequest(channels, "bigqueryListProjects", NoPayload, async () =>
    (await loadHost()).listBigQueryProjectsViaChild(),
  );
  handleRequest(channels, "databricksListWarehouses", DatabricksHostParams, async ({ host }) =>
    (await loadHost()).listDatabricksWarehousesViaChild(host),
  );
  handleRequest(channels, "databricksListCatalogs", DatabricksHostParams, async ({ host }) =>
    (await loadHost()).listDatabricksCatalogsViaChild(host),
  );
  handleRequest(
    channels,
    "databricksListSchemas",
    DatabricksSchemaListParams,
    async ({ host, catalog }) => (await loadHost()).listDatabricksSchemasViaChild(host, catalog),
  );
}
