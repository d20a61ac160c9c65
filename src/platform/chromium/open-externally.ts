/** Opens addresses in the user's own browser or mail client. */
import { execFile } from "node:child_process";
import { promisify } from "node:util";

const ALLOWED = ["http:", "https:", "mailto:"];
/** The command waits for some browsers until they are open, and for a few until they are closed. */
const OPEN_MS = 15_000;

/** Fails when nothing could be opened. */
export async function openExternally(url: string): Promise<void> {
  const { protocol, href } = new URL(url);
  if (!ALLOWED.includes(protocol)) {
    throw new Error(`Addresses with "${protocol}" are not opened outside the application`);
  }
  const command = process.platform === "darwin" ? "open" : "xdg-open";
  // One argument, no command line: nothing in the address can become a command.
  await promisify(execFile)(command, [href], { timeout: OPEN_MS });
}
