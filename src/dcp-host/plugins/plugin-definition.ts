/**
 * Reads a plugin's manifest and source code for display. Follows no symlinks, which could lead to
 * any file of the user.
 */
import { Schema } from "effect";
import { runPromise } from "../../base/run-promise.ts";
import {
  DcpGetPluginDefinitionInputSchema,
  type DcpPluginDefinitionSchema,
} from "../../contract/desktop-contract/plugins.ts";
import { readPluginTextFile } from "../../dcp/workspace/plugin-files.ts";
import { resolveDcpPluginPath } from "./plugin-paths.ts";
import { findReadableFile } from "./plugin-summary.ts";
import { dcpSourceEntrypointCandidates } from "./plugin-trust.ts";
import { resolveUnlinkedPluginFolder } from "./workspace-files.ts";

const MAX_DCP_PREVIEW_FILE_BYTES = 300_000;

export async function getDcpPluginDefinition(
  request: unknown,
): Promise<typeof DcpPluginDefinitionSchema.Type> {
  const { pluginId, pluginPath: given } = Schema.decodeUnknownSync(
    DcpGetPluginDefinitionInputSchema,
  )(request);
  const pluginPath = resolveDcpPluginPath(pluginId, given);
  const folder = await resolveUnlinkedPluginFolder(pluginPath).catch(() => undefined);
  if (folder === undefined) return { pluginId, pluginPath };
  const [manifest, source] = await Promise.all([
    readDcpPreviewText(folder, ["manifest.json"]),
    readDcpPreviewText(folder, dcpSourceEntrypointCandidates),
  ]);
  return {
    pluginId,
    pluginPath,
    ...(manifest && { manifestPath: manifest.path, manifestJson: manifest.text }),
    ...(source && { sourcePath: source.path, sourceCode: source.text }),
  };
}

async function readDcpPreviewText(folder: string, candidates: readonly string[]) {
  const file = await findReadableFile(folder, candidates);
  if (file === undefined) return undefined;
  const text =
    file.sizeBytes > MAX_DCP_PREVIEW_FILE_BYTES
      ? `File is too large to preview (${file.sizeBytes} bytes).`
      : await runPromise(readPluginTextFile(folder, ...file.segments));
  return { path: file.path, text };
}
