/** How Pi is told to use its Claude bridge: settings, arguments, variables and the bridge's own file. */
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { DEFAULT_CLAUDE_BRIDGE_MODEL } from "../claude-models.ts";
import type { PiRuntimePaths } from "../harness-contract.ts";
import type { ClaudeAuthMode } from "./credentials.ts";

export interface PiBridgeSettings {
  readonly dataDirBase: string;
  /** Without one the bridge takes the executable of its own packages. */
  readonly claudeExecutablePath: string | undefined;
  readonly bridgeEntryPath: string | undefined;
  readonly sandboxRuntimeEntryPath: string | undefined;
  readonly debug: boolean;
  readonly authMode: ClaudeAuthMode;
}

export function resolvePiBridgeSettings(runtime: PiRuntimePaths | undefined): PiBridgeSettings {
  const { env } = process;
  return {
    dataDirBase: resolve(env["KELTO_PI_HARNESS_DIR"] || join(homedir(), ".kelto", "pi-harness")),
    claudeExecutablePath: env["KELTO_CLAUDE_EXECUTABLE"] || runtime?.claudeExecutablePath,
    bridgeEntryPath: runtime?.bridgeEntryPath,
    sandboxRuntimeEntryPath: runtime?.sandboxRuntimeEntryPath,
    debug: env["CLAUDE_BRIDGE_DEBUG"] === "1",
    authMode: env["KELTO_PI_ANTHROPIC_BYOK"] === "1" ? "byok-anthropic" : "subscription",
  };
}

interface BridgeLaunchInput {
  readonly piBin: string;
  readonly cwd: string;
  readonly baseArgs: readonly string[];
  readonly baseEnv: NodeJS.ProcessEnv;
  readonly bridgeEntryPath: string;
  readonly agentDir: string;
  readonly temporary: string;
  /** Where Claude unpacks its own. */
  readonly libraries?: string | undefined;
  readonly claudeConfigDir?: string | undefined;
  readonly model?: string | undefined;
  readonly plan?: string | undefined;
  readonly claudeExecutablePath?: string | undefined;
  readonly authMode?: ClaudeAuthMode | undefined;
  readonly permissionGatePath?: string | undefined;
  readonly debugLogPath?: string | undefined;
}

/** By itself Claude would wait for ever for the rest of an answer whose connection is lost. */
const AFTER_LOST_CONNECTION = {
  CLAUDE_ENABLE_STREAM_WATCHDOG: "1", // fails after five minutes without a piece, and Pi asks again
  API_TIMEOUT_MS: "300000", // as long for the first piece
  // Claude would ask for the answer as a whole instead, which the bridge does not pass on.
  CLAUDE_CODE_DISABLE_NONSTREAMING_FALLBACK: "1",
};

/** Claude would tell the model to keep a memory in a folder that it may not write. */
const WITHOUT_MEMORY = { CLAUDE_CODE_DISABLE_AUTO_MEMORY: "1" };

/** Pi and Claude run unconfined, and must not be led by what the agent can write. */
const OUTSIDE_THE_SANDBOX = {
  // `git status` runs the programs that a repository names, also one that the agent has just made.
  CLAUDE_CODE_DISABLE_GIT_INSTRUCTIONS: "1",
  // These two read any file of the user to the model: through links, and for "@path" in a prompt.
  CLAUDE_CODE_DISABLE_CLAUDE_MDS: "1",
  CLAUDE_CODE_DISABLE_ATTACHMENTS: "1",
  // Pi would keep its compiled extensions, our guards among them, in the temporary folder.
  JITI_FS_CACHE: "false",
};

export function buildPiBridgeLaunch(input: BridgeLaunchInput) {
  const { piBin, cwd, agentDir, debugLogPath, plan, claudeExecutablePath } = input;
  const { model = DEFAULT_CLAUDE_BRIDGE_MODEL, authMode = "subscription" } = input;
  // A variable without a value does not reach the process, so inherited ones are removed by it.
  const env = {
    ...input.baseEnv,
    ...AFTER_LOST_CONNECTION,
    ...WITHOUT_MEMORY,
    ...OUTSIDE_THE_SANDBOX,
    CLAUDE_CODE_TMPDIR: input.temporary, // the sandbox's commands get it as theirs
    BUN_TMPDIR: input.libraries,
    PI_CODING_AGENT_DIR: agentDir,
    ...(debugLogPath && { CLAUDE_BRIDGE_DEBUG: "1", CLAUDE_BRIDGE_DEBUG_PATH: debugLogPath }),
    CLAUDE_BRIDGE_PERMISSION_GATE: input.permissionGatePath,
    CLAUDE_CONFIG_DIR: input.claudeConfigDir,
  };
  return {
    piBin,
    cwd,
    args: [
      input.baseArgs,
      ["--no-extensions", "-e", input.bridgeEntryPath],
      ["--provider", "claude-bridge", "--model", model],
    ].flat(),
    env: scrubAnthropicCredentials(env, authMode),
    bridgeConfig: buildClaudeBridgeConfig({
      plan,
      pathToClaudeCodeExecutable: claudeExecutablePath,
    }),
    bridgeConfigPath: join(agentDir, "claude-bridge.json"),
  };
}

const ANTHROPIC_CREDENTIALS = [
  "ANTHROPIC_API_KEY",
  "ANTHROPIC_AUTH_TOKEN",
  "ANTHROPIC_OAUTH_TOKEN",
];

/** Claude would prefer a key to the subscription, and bill it. */
function scrubAnthropicCredentials(
  env: NodeJS.ProcessEnv,
  authMode: ClaudeAuthMode,
): NodeJS.ProcessEnv {
  if (authMode === "byok-anthropic") return env;
  return Object.fromEntries(
    Object.entries(env).filter(([name]) => !ANTHROPIC_CREDENTIALS.includes(name)),
  );
}

function buildClaudeBridgeConfig(options: {
  readonly plan?: string | undefined;
  readonly strictMcpConfig?: boolean | undefined;
  readonly pathToClaudeCodeExecutable?: string | undefined;
}) {
  const { plan = "pro", strictMcpConfig = true, pathToClaudeCodeExecutable } = options;
  return {
    askClaude: { enabled: false },
    provider: { plan, strictMcpConfig, pathToClaudeCodeExecutable },
  };
}
