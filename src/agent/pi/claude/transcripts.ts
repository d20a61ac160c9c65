/**
 * Deletes Claude Code's transcripts of chats in our work directories. Claude Code keeps transcripts
 * for a month, in one folder per working folder, named after its path. Transcripts of chats in a
 * repository are kept, like the user's own.
 */
import { readdir, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { removeAbandonedFolders } from "../../../base/process-folders.ts";

const projectsFolder = () =>
  join(process.env["CLAUDE_CONFIG_DIR"] || join(homedir(), ".claude"), "projects");

/** Never fails. */
export async function removeTranscripts(workDir: string): Promise<void> {
  const projects = projectsFolder();
  for (const name of await readdir(projects).catch(() => [])) {
    if (!name.endsWith(`-${basename(workDir)}`)) continue;
    await rm(join(projects, name), { recursive: true, force: true }).catch(() => {});
  }
}

/**
 * Deletes the transcripts that killed processes and earlier versions have left behind. Never fails.
 */
export async function removeAbandonedTranscripts(): Promise<void> {
  const names = await readdir(projectsFolder()).catch(() => []);
  const prefixes = names.map((name) => /^.*-kelto-local-agent-.*?(?=\d+-\w{6}$)/.exec(name)?.[0]);
  for (const prefix of new Set(prefixes)) {
    if (prefix) await removeAbandonedFolders(projectsFolder(), prefix);
  }
}
