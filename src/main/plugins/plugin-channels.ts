/**
 * Lets the page list, build, check, install and run plugins. Each handler loads its module on first
 * use.
 */
import { Schema } from "effect";
import {
  DcpBuildPluginInputSchema,
  DcpDeleteDraftPluginInputSchema,
  DcpGetPluginDefinitionInputSchema,
  DcpInstallPluginInputSchema,
  DcpPreviewPluginUpdateInputSchema,
  DcpRollbackPluginInputSchema,
  DcpSetPluginEnabledInputSchema,
  DcpSetPluginPinnedInputSchema,
  DcpUninstallPluginInputSchema,
} from "../../contract/desktop-contract/plugins.ts";
import type { PageChannels } from "../../platform/desktop.ts";
import { handleRequest, NoPayload } from "../channels/channel-handlers.ts";

export function registerPluginChannels(channels: PageChannels): void {
  handleRequest(channels, "listDcpPlugins", NoPayload, listPlugins);
  handleRequest(channels, "buildDcpPlugin", DcpBuildPluginInputSchema, buildPlugin);
  // `validateDcpPlugin` has the same payload as `getDcpPluginDefinition`: the path is optional.
  handleRequest(channels, "validateDcpPlugin", DcpGetPluginDefinitionInputSchema, validatePlugin);

  const installer = () => import("../../dcp-host/plugins/plugin-installer.ts");
  handleRequest(channels, "installDcpPlugin", DcpInstallPluginInputSchema, async (request) =>
    (await installer()).installDcpPlugin(request),
  );
  handleRequest(
    channels,
    "previewDcpPluginUpdate",
    DcpPreviewPluginUpdateInputSchema,
    async (request) => (await installer()).previewDcpPluginUpdate(request),
  );
  handleRequest(channels, "setDcpPluginPinned", DcpSetPluginPinnedInputSchema, async (request) =>
    (await installer()).setDcpPluginPinned(request),
  );
  handleRequest(channels, "setDcpPluginEnabled", DcpSetPluginEnabledInputSchema, async (request) =>
    (await installer()).setDcpPluginEnabled(request),
  );
  handleRequest(channels, "rollbackDcpPlugin", DcpRollbackPluginInputSchema, async (request) =>
    (await installer()).rollbackDcpPlugin(request),
  );
  handleRequest(channels, "uninstallDcpPlugin", DcpUninstallPluginInputSchema, async (request) =>
    (await installer()).uninstallDcpPlugin(request),
  );
  handleRequest(
    channels,
    "deleteDraftDcpPlugin",
    DcpDeleteDraftPluginInputSchema,
    async (request) => (await installer()).deleteDraftDcpPlugin(request),
  );

  // These three functions decode their requests themselves.
  handleRequest(channels, "getDcpPluginDefinition", Schema.Unknown, async (request) =>
    (await import("../../dcp-host/plugins/plugin-definition.ts")).getDcpPluginDefinition(request),
  );
  handleRequest(channels, "executeDcpPluginInSandbox", Schema.Unknown, async (request) =>
    (await import("../../dcp-host/run-plugin.ts")).executeDcpPluginRequest(request),
  );
  handleRequest(channels, "executeLocalDcpNode", Schema.Unknown, async (request) =>
    (await import("../../dcp-host/local-node.ts")).executeLocalDcpNode(request),
  );
}

export async function listPlugins() {
  return (await import("../../dcp-host/plugins/plugin-list.ts")).listDcpPlugins();
}

async function buildPlugin(request: typeof DcpBuildPluginInputSchema.Type) {
  const { buildDcpPlugin } = await import("../../dcp-host/plugins/plugin-builder.ts");
  const { recordDcpAuditEvent } = await import("../../dcp-host/audit/audit-log.ts");
  const built = await buildDcpPlugin(request);
  const { pluginId, pluginVersion, artifactVersion, outputFile } = built;
  recordDcpAuditEvent({
    eventType: "code_generated",
    pluginId,
    pluginVersion,
    artifactVersion,
    outputFile,
    generatedAt: new Date().toISOString(),
  });
  return built;
}

async function validatePlugin({
  pluginId,
  pluginPath,
}: typeof DcpGetPluginDefinitionInputSchema.Type) {
  const { resolveDcpPluginPath } = await import("../../dcp-host/plugins/plugin-paths.ts");
  const { validateDcpPlugin } = await import("../../dcp-host/plugins/plugin-validator.ts");
  return validateDcpPlugin({ pluginId, pluginPath: resolveDcpPluginPath(pluginId, pluginPath) });
}
