/** Lets the agent server find and run installed plugins. */
import { existsSync } from "node:fs";
import type { PluginHost } from "../../agent/plugin-host.ts";
import { recordDcpAuditDiagnostics } from "../../dcp-host/audit/audit-log.ts";
import { openInstalledPlugin } from "../../dcp-host/plugins/installed-plugin.ts";
import { executeDcpPluginForJsonRows } from "../../dcp-host/sandbox-host.ts";
import { registryPath } from "../../dcp/workspace/plugin-folders.ts";

export const agentPluginHost: PluginHost = {
  openInstalledPlugin(root, pluginId) {
    if (!existsSync(registryPath(root, pluginId))) return undefined;
    const plugin = openInstalledPlugin(root, pluginId);
    const version = plugin.manifest.pluginVersion;
    return {
      version,
      missingSecrets: plugin.missingSecrets,
      async run(source) {
        const run = { ...source, pluginVersion: version, trustTier: "local_user_trusted" } as const;
        const result = await executeDcpPluginForJsonRows(plugin.prepare(run));
        // The sandbox host writes audit entries only for failed runs. Those of successful runs are
        // written here.
        recordDcpAuditDiagnostics(result.answer);
        return result;
      },
    };
  },
};
