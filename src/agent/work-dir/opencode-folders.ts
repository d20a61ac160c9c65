/**
 * Keeps the application's OpenCode apart from one that the user has: folders of its own below the user
 * data, and none of the user's keys.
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
 * OpenCode keeps long results of commands for a week. Under earlier versions of the application it also kept
 * all chats there, and their commands in its log; today's log tells only of failures. Never fails: the next
 * call goes on where this one ended.
 */
export async function removeOldOpencodeData(): Promise<void> {
  const folder = dirname(opencodeAuthJsonPath());
  const isFromBefore = existsSync(join(folder, "opencode.db"));
  const chats = ["log", "opencode.db-wal", "opencode.db-shm", "opencode.db"];
  try {
    for (const name of ["tool-output", ...(isFromBefore ? chats : [])])
      await removeTree(join(folder, name)); // agents can write into the first one
  } catch (error) {
    console.warn("[LocalAgentServer] Chats of earlier starts are still there:", error);
  }
}

/** The keys are empty rather than absent, so that they win over inherited ones. */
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

/** Developers start with the accounts of their own OpenCode. An existing store is never overwritten. */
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
