/** Desktop entries tell a Linux system how an application looks, and which command opens a URL scheme. */
import { execFile } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);
const COMMAND = { timeout: 10_000 };

/** The entry's text. Fails for a command with control characters, which could add lines to it. */
export function desktopEntry(application: {
  readonly name: string;
  readonly comment?: string;
  readonly icon?: string;
  readonly category?: string;
  /** Of its windows. */
  readonly windowClass?: string;
  /** Of the links that it opens. */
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

/** Where a user's own entries lie. */
export function applicationsFolder(): string {
  const data = process.env["XDG_DATA_HOME"] || join(homedir(), ".local", "share");
  return join(data, "applications");
}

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

function quoteDesktopExecArgument(text: string): string {
  // oxlint-disable-next-line no-control-regex
  if (/[\0-\x1f\x7f]/.test(text))
    throw new Error("desktop protocol command contains control characters");
  // Without a desktop environment, xdg-open understands no quotes.
  if (/^[\p{L}\p{M}\p{N}_@+=:,./-]+$/u.test(text)) return text;
  const quoted = text.replaceAll("%", "%%").replaceAll(/["`$\\]/g, "\\$&");
  return `"${quoted.replaceAll("\\", "\\\\")}"`; // the entry's own escapes are read first
}
