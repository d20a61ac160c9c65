/**
 * Makes Pi use its Claude bridge, the extension through which Pi works with Claude Code. Builds
 * command-line arguments, environment variables and the bridge's settings.
 */
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { DEFAULT_CLAUDE_BRIDGE_MODEL } from "../claude-models.ts";
import type { PiRuntimePaths } from "../harness-contract.ts";
import type { ClaudeAuthMode } from "./credentials.ts";

export interface PiBridgeSettings {
  readonly dataDirBase: string;
  /** If undefined, the bridge uses the Claude executable of its own packages. */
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
  /** Folder where Claude Code unpacks its libraries. */
  readonly libraries?: string | undefined;
  readonly claudeConfigDir?: string | undefined;
  readonly model?: string | undefined;
  readonly plan?: string | undefined;
  readonly claudeExecutablePath?: string | undefined;
  readonly authMode?: ClaudeAuthMode | undefined;
  readonly permissionGatePath?: string | undefined;
  readonly debugLogPath?: string | undefined;
}

/**
 * Without these variables, Claude Code waits forever for the rest of an answer after a lost
 * connection.
 */
const AFTER_LOST_CONNECTION = {
  // Lets an answer fail after five minutes without new text. Then Pi retries.
  CLAUDE_ENABLE_STREAM_WATCHDOG: "1",
  // Sets the same limit for the first text of an answer.
  API_TIMEOUT_MS: "300000",
  // Otherwise Claude Code retries without streaming, and the bridge does not pass on such answers.
  CLAUDE_CODE_DISABLE_NONSTREAMING_FALLBACK: "1",
};

/** Otherwise Claude Code tells the model to save memories in a folder where it may not write. */
const WITHOUT_MEMORY = { CLAUDE_CODE_DISABLE_AUTO_MEMORY: "1" };

/**
 * Pi and Claude Code run outside the sandbox, so files that the agent can write must not control
 * them.
 */
const OUTSIDE_THE_SANDBOX = {
  // Stops Claude Code from running `git status`, which runs programs that a repository's settings
  // name. The agent could have made that repository.
  CLAUDE_CODE_DISABLE_GIT_INSTRUCTIONS: "1",
  // These two features could send any file of the user to the model: a `CLAUDE.md` that is a
  // symlink, and a file that a prompt mentions as "@path".
  CLAUDE_CODE_DISABLE_CLAUDE_MDS: "1",
  CLAUDE_CODE_DISABLE_ATTACHMENTS: "1",
  // Otherwise Pi caches its compiled extensions, including our guards, in the temporary folder.
  JITI_FS_CACHE: "false",
};

export function buildPiBridgeLaunch(input: BridgeLaunchInput) {
  const { piBin, cwd, agentDir, debugLogPath, plan, claudeExecutablePath } = input;
  const { model = DEFAULT_CLAUDE_BRIDGE_MODEL, authMode = "subscription" } = input;
  // Variables that are undefined here are not passed on, even if they were inherited.
  const env = {
    ...input.baseEnv,
    ...AFTER_LOST_CONNECTION,
    ...WITHOUT_MEMORY,
    ...OUTSIDE_THE_SANDBOX,
    CLAUDE_CODE_TMPDIR: input.temporary, // also the temporary folder of sandboxed commands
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

/** Removes API keys, because Claude Code would use and bill them instead of the subscription. */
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
