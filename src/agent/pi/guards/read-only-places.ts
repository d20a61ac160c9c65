/**
 * Places inside the agent's allowed folders that name what others run outside its sandbox: Pi, Claude,
 * git, the plugin host and the main process. The agent may read them, but not change them.
 */
import { existsSync, readdirSync } from "node:fs";
import { join, sep } from "node:path";
import { isInsideOrSameDirectory } from "../../../base/inside-directory.ts";
import { WORK_DIR_PREFIX } from "../../work-dir/temporary-work-dir.ts";
import { realPath } from "./real-path.ts";

/** In the working folder. It wins over the application's own file, and can name another executable. */
export const PROJECT_BRIDGE_CONFIG = ".pi/claude-bridge.json";
export const CLAUDE_PROJECT_SETTINGS = [".claude/settings.json", ".claude/settings.local.json"];

/** The first stands at the head of the PATH, the second is loaded by a shell. */
const WORK_DIR_ENTRIES = [".local-bin", ".halvex-env"];

/** Drafts are not among them: the agent writes a plugin, and the user installs it. */
export function protectedPluginFolders(pluginWorkspace: string): string[] {
  return ["registry", "versions", "audit"].map((name) => join(pluginWorkspace, name));
}

export function readOnlyPlaces(start: {
  readonly cwd: string;
  readonly runtimeWorkDir: string | undefined;
  readonly pluginWorkspace: string;
  readonly agentDir: string;
  readonly claudeConfigDir: string | undefined;
}): string[] {
  const { cwd, runtimeWorkDir, pluginWorkspace, agentDir, claudeConfigDir } = start;
  return [
    ...(runtimeWorkDir ? entriesOf(runtimeWorkDir) : []),
    ...[PROJECT_BRIDGE_CONFIG, ...CLAUDE_PROJECT_SETTINGS].map((file) => join(cwd, file)),
    ...protectedPluginFolders(pluginWorkspace),
    agentDir,
    ...(claudeConfigDir ? [claudeConfigDir] : []),
  ];
}

/** Letter case does not count, since on macOS it names the same file. */
export function isReadOnlyPlace(path: string, places: readonly string[]): boolean {
  const file = path.toLowerCase();
  const names = file.split(sep);
  // The work directories of other chats are in no list, but their names tell them.
  const isOfWorkDir = (name: string, index: number) =>
    WORK_DIR_ENTRIES.includes(name) && names[index - 1]?.startsWith(WORK_DIR_PREFIX);
  return (
    names.includes(".git") ||
    names.some(isOfWorkDir) ||
    places
      .flatMap((place) => [place, realPath(place) ?? place])
      .some((place) => isInsideOrSameDirectory(file, place.toLowerCase()))
  );
}

/**
 * The rules allow the whole temporary folder, and with it the work directories of other chats, which
 * come and go. Entries that are still to be made are left out: the sandbox would put files in their way.
 */
export function presentWorkDirEntries(temporaryFolder: string): string[] {
  try {
    return readdirSync(temporaryFolder)
      .filter((name) => name.startsWith(WORK_DIR_PREFIX))
      .flatMap((name) => entriesOf(join(temporaryFolder, name)))
      .filter(existsSync);
  } catch {
    return [];
  }
}

const entriesOf = (workDir: string) => WORK_DIR_ENTRIES.map((entry) => join(workDir, entry));
