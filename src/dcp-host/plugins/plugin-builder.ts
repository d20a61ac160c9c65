/** Builds the plugin in a folder. Refuses a folder outside the plugin workspaces. */
import { runPromise } from "../../base/run-promise.ts";
import { buildPluginArtifact } from "../../dcp/workspace/build/build-plugin.ts";
import { resolveDcpPluginPath } from "./plugin-paths.ts";
import { resolveUnlinkedPluginFolder } from "./workspace-files.ts";

export async function buildDcpPlugin(request: { readonly pluginPath: string }) {
  const named = resolveDcpPluginPath("", request.pluginPath);
  const pluginPath = await resolveUnlinkedPluginFolder(named);
  return await runPromise(buildPluginArtifact({ pluginPath }));
}
