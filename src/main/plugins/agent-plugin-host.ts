/** The plugin host as the agents' runs see it. */
import type { PluginHost } from "../../agent/plugin-host.ts";
import { recordDcpAuditDiagnostics } from "../../dcp-host/audit/audit-log.ts";
import { getDcpLocalSecretNamesForPlugin } from "../../dcp-host/local-secrets.ts";
import {
  resolveSafeDcpPluginPath,
  safeReadDcpPluginFile,
  safeReadDcpPluginFileIfPresent,
} from "../../dcp-host/plugins/safe-read.ts";
import { executeDcpPluginForJsonRows } from "../../dcp-host/sandbox-host.ts";
import {
  readDcpLocalSqlTransportPolicies,
  readDcpLocalSqlTransportSecretValues,
} from "../../dcp-host/sql-transport-settings.ts";

export const agentPluginHost: PluginHost = {
  // The sandbox host logs only what a failed run has recorded.
  executeDcpPluginInSandbox: async (input) => {
    const result = await executeDcpPluginForJsonRows(input);
    recordDcpAuditDiagnostics(result.answer);
    return result;
  },
  getDcpLocalSecretNamesForPlugin,
  readDcpLocalSqlTransportPolicies,
  readDcpLocalSqlTransportSecretValues,
  resolveSafeDcpPluginPath,
  safeReadDcpPluginFile,
  safeReadDcpPluginFileIfPresent,
};
