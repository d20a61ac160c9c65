/**
 * Separates the application's OpenCode from the user's own: it has its own folders below the user
 * data, and gets none of the user's API keys.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { redactionHash } from "../../base/log-redaction.ts";
import { removeTree } from "../../base/remove-tree.ts";
import { replaceFile } from "../../base/replace-file.ts";
import { agentApplication } from "../application.ts";

export const isolatedOpencodeRoot = () => join(agentApplication().userData, "opencode-local");
export const isolatedOpencodeDataDir = () => xdgFolders(isolatedOpencodeRoot()).XDG_DATA_HOME;
/** Where OpenCode keeps the accounts that the user has connected. */
export const opencodeAuthJsonPath = () => join(isolatedOpencodeDataDir(), "opencode", "auth.json");

export const xdgFolders = (root: string) => ({
  XDG_DATA_HOME: join(root, ".xdg-data"),
  XDG_CONFIG_HOME: join(root, ".xdg-config"),
  XDG_STATE_HOME: join(root, ".xdg-state"),
});

/**
 * Deletes long results of commands, which OpenCode would keep for a week. Also deletes the chats
 * and logs of earlier versions of the application. A current log only has errors, so it stays.
 * Never fails: the next call deletes what is left.
 */
export async function removeOldOpencodeData(): Promise<void> {
  const folder = dirname(opencodeAuthJsonPath());
  const isFromBefore = existsSync(join(folder, "opencode.db"));
  const chats = ["log", "opencode.db-wal", "opencode.db-shm", "opencode.db"];
  try {
    for (const name of ["tool-output", ...(isFromBefore ? chats : [])])
      // Does not follow symlinks, because agents can write into `tool-output`.
      await removeTree(join(folder, name));
  } catch (error) {
    console.warn("[LocalAgentServer] Chats of earlier starts are still there:", error);
  }
}

/** The API keys are empty, not absent, so that they override inherited ones. */
export async function buildOpencodeIsolationEnv() {
  const root = isolatedOpencodeRoot();
  const folders = xdgFolders(root);
  for (const folder of Object.values(folders))
    await mkdir(folder, { recursive: true, mode: 0o700 });
  console.log("[LocalAgentServer] OpenCode env isolation configured", {
    isolatedRootHash: redactionHash(root),
    xdgDataHomeHash: redactionHash(folders.XDG_DATA_HOME),
    xdgConfigHomeHash: redactionHash(folders.XDG_CONFIG_HOME),
    xdgStateHomeHash: redactionHash(folders.XDG_STATE_HOME),
  });
  return { ...folders, OPENAI_API_KEY: "", ANTHROPIC_API_KEY: "" };
}

/**
 * In development builds, copies the accounts of the developer's own OpenCode. Never overwrites
 * existing accounts.
 */
export async function copyDevOpencodeAuth(): Promise<void> {
  const from = join(homedir(), ".local", "share", "opencode", "auth.json");
  const to = opencodeAuthJsonPath();
  if (agentApplication().isPackaged || existsSync(to) || !existsSync(from)) return;
  await mkdir(dirname(to), { recursive: true, mode: 0o700 });
  await replaceFile(to, await readFile(from), 0o600);
  console.log("[LocalAgentServer] Copied dev OpenCode auth into sandbox", {
    fromHash: redactionHash(from),
    toHash: redactionHash(to),
  });
}
