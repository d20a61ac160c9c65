/** Tells a Linux system, through a desktop entry, which command opens the links of a URL scheme. */
import { execFile } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);
const COMMAND = { timeout: 10_000 };

/** Writes the entry and makes it the scheme's handler. Fails as `xdg-mime` does. */
export async function installLinkHandler(
  file: string,
  entry: string,
  scheme: string,
): Promise<void> {
  const folder = dirname(file);
  await mkdir(folder, { recursive: true, mode: 0o755 });
  await writeFile(file, entry, { mode: 0o644 });
  await updateDesktopDatabase(folder);
  await run("xdg-mime", ["default", basename(file), `x-scheme-handler/${scheme}`], COMMAND);
}

/** Not every system has the command, and none needs it to find the handler. */
export async function updateDesktopDatabase(folder: string): Promise<void> {
  await run("update-desktop-database", [folder], COMMAND).catch(() => {});
}
