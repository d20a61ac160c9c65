/**
 * Desktop entries tell a Linux system how an application looks, and which command opens its links.
 */
import { execFile } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);
const COMMAND = { timeout: 10_000 };

/**
 * Returns the entry's text. Throws if the command has control characters, which could add lines.
 */
export function desktopEntry(application: {
  readonly name: string;
  readonly comment?: string;
  readonly icon?: string;
  readonly category?: string;
  /** The window class of the application's windows. */
  readonly windowClass?: string;
  /** The URL scheme of the links that the application opens. */
  readonly scheme?: string;
  readonly command: readonly string[];
}): string {
  const { name, comment, icon, category, windowClass, scheme, command } = application;
  const line = (key: string, value: string | undefined) =>
    value === undefined ? [] : [`${key}=${value}`];
  const words = command.map(quoteDesktopExecArgument);
  return [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${name}`,
    ...line("Comment", comment),
    ...line("Icon", icon),
    `Exec=${[...words, ...(scheme === undefined ? [] : ["%u"])].join(" ")}`,
    "Terminal=false",
    "NoDisplay=true",
    ...line("StartupWMClass", windowClass),
    ...line("MimeType", scheme && `x-scheme-handler/${scheme};`),
    ...line("Categories", category && `${category};`),
    "",
  ].join("\n");
}

/** Returns the folder of the user's own desktop entries. */
export function applicationsFolder(): string {
  const data = process.env["XDG_DATA_HOME"] || join(homedir(), ".local", "share");
  return join(data, "applications");
}

/** Writes the entry and makes it the scheme's handler. Fails if `xdg-mime` fails. */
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

/** Never fails: some systems lack the command, and find the handler without it. */
export async function updateDesktopDatabase(folder: string): Promise<void> {
  await run("update-desktop-database", [folder], COMMAND).catch(() => {});
}

function quoteDesktopExecArgument(text: string): string {
  // oxlint-disable-next-line no-control-regex
  if (/[\0-\x1f\x7f]/.test(text))
    throw new Error("desktop protocol command contains control characters");
  // Without a desktop environment, xdg-open does not understand quotes, so simple words get none.
  if (/^[\p{L}\p{M}\p{N}_@+=:,./-]+$/u.test(text)) return text;
  const quoted = text.replaceAll("%", "%%").replaceAll(/["`$\\]/g, "\\$&");
  // Double each backslash, because a reader first undoes the escapes of the entry's own format.
  return `"${quoted.replaceAll("\\", "\\\\")}"`;
}
