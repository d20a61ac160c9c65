/**
 * Runs inside Pi, where the Claude bridge calls it. It applies the rules of Pi's file tools to
 * Claude's built-in tools.
 */
import { homedir } from "node:os";
import { resolve } from "node:path";
import { isPlainRecord } from "../../../base/untyped-values.ts";
import { type GuardedWorkspace, judgeFileAccess } from "./path-access.ts";

/**
 * Names of Pi's tools start like this when the bridge offers them to Claude. They have their own
 * guards.
 */
const MCP_PREFIX = "mcp__custom-tools__";

const PATH_TOOLS = new Map<string, { key: string; required: boolean; use: "read" | "write" }>([
  ["Read", { key: "file_path", required: true, use: "read" }],
  ["Write", { key: "file_path", required: true, use: "write" }],
  ["Edit", { key: "file_path", required: true, use: "write" }],
  ["MultiEdit", { key: "file_path", required: true, use: "write" }],
  ["NotebookEdit", { key: "notebook_path", required: true, use: "write" }],
  ["Glob", { key: "path", required: false, use: "read" }],
  ["Grep", { key: "path", required: false, use: "read" }],
  ["LS", { key: "path", required: false, use: "read" }],
]);

type GateAnswer =
  | { readonly behavior: "allow"; readonly updatedInput: object }
  | { readonly behavior: "deny"; readonly message: string };

export function makeToolGate(workspace: GuardedWorkspace) {
  return async function ccToolGate(name: unknown, given: unknown): Promise<GateAnswer> {
    const input = isPlainRecord(given) ? given : {};
    if (typeof name !== "string") return deny("Tool call denied: missing tool name");
    if (name.startsWith(MCP_PREFIX)) return allow(input);
    const tool = PATH_TOOLS.get(name);
    if (!tool) return deny(`Tool ${name} is not permitted by the Kelto desktop permission policy`);

    const path = input[tool.key];
    if (typeof path !== "string") {
      return tool.required ? deny(`Tool ${name} denied: missing ${tool.key} input`) : allow(input);
    }
    const target = resolve(workspace.cwd, path.replace(/^~(?=\/|$)/, homedir));
    const access = judgeFileAccess(workspace, target, tool.use);
    return access.allowed ? allow({ ...input, [tool.key]: access.realPath }) : deny(access.reason);
  };
}

const allow = (updatedInput: object): GateAnswer => ({ behavior: "allow", updatedInput });
const deny = (message: string): GateAnswer => ({ behavior: "deny", message });
