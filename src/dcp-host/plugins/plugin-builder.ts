/** Builds any plugin folder inside a workspace, and nothing outside. */
import { runPromise } from "../../base/run-promise.ts";
import { buildPluginArtifact } from "../../dcp/workspace/build/build-plugin.ts";
import { resolveDcpPluginPath } from "./plugin-paths.ts";
import { assertUnlinkedPluginFolder } from "./workspace-files.ts";

export async function buildDcpPlugin(request: { readonly pluginPath: string }) {
  const pluginPath = resolveDcpPluginPath("", request.pluginPath);
  assertUnlinkedPluginFolder(pluginPath);
  return await runPromise(buildPluginArtifact({ pluginPath }));
}
