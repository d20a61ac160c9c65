/**
 * Runs inside Pi, and registers Pi's own tools again, with our changes: `bash`, `read`, `edit` and
 * `write`. It loads before Pi's Claude bridge, which it changes too.
 */
import { errorMessage } from "../../../base/error-cause.ts";
import { linkFreeOperations } from "../../../base/link-free-files.ts";
import { MAY_BE_DONE } from "../../opencode/plugins/tool-calls/command-result.ts";
import { guardBridgeReads } from "../claude/bridge-reads.ts";
import { afterApproval, heedClaudesRefusals } from "../claude/refused-calls.ts";
import type { PiExtensionApi, PiLibrary, PiTool } from "../extension-api.ts";
import { guardFileTools } from "../guards/file-tool-guard.ts";
import type { GuardedWorkspace } from "../guards/path-access.ts";
import { bashNote } from "./bash-note.ts";
import { afterCommands, asCommand } from "./calls-in-order.ts";
import { ownEdit, ownWrite } from "./own-file-tools.ts";

export function registerOwnTools(
  pi: PiExtensionApi,
  library: PiLibrary,
  workspace: GuardedWorkspace,
): void {
  const { cwd } = workspace;
  const bash = library.createBashToolDefinition(cwd);
  const description = bash.description + bashNote(workspace);
  const detectImageMimeType = library.detectSupportedImageMimeTypeFromFile;
  const read = library.createReadToolDefinition(cwd, {
    operations: { ...linkFreeOperations, detectImageMimeType },
  });
  pi.registerTool(asCommand(afterApproval(explainStop({ ...bash, description }))));
  pi.registerTool(afterCommands(afterApproval(read)));
  pi.registerTool(afterApproval(ownEdit(library.createEditToolDefinition(cwd))));
  pi.registerTool(afterApproval(ownWrite(library.createWriteToolDefinition(cwd))));
  heedClaudesRefusals(pi);
  guardFileTools(pi, workspace);
  guardBridgeReads(workspace);
}

/** When the user stops an answer, Pi only says "Command aborted", as if nothing had happened. */
const explainStop = <Input>(tool: PiTool<Input>): PiTool<Input> => ({
  ...tool,
  execute: (callId, input, signal, ...more) =>
    tool.execute(callId, input, signal, ...more).catch((error: unknown) => {
      throw signal?.aborted ? new Error(`${errorMessage(error)}. ${MAY_BE_DONE}`) : error;
    }),
});
