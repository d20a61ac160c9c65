/** Opens addresses in the user's own browser or mail client. */
import { spawn } from "node:child_process";

const ALLOWED = ["http:", "https:", "mailto:"];
/**
 * How long to wait for a failure of the command. With some browsers, it runs until they are closed.
 */
const FAILURE_MS = 5_000;

/** Fails if no program could open the address. */
export async function openExternally(url: string): Promise<void> {
  const address = checkExternalUrl(url);
  const command = process.platform === "darwin" ? "open" : "xdg-open";
  // The address is passed as one argument, without a shell, so nothing in it can become a command.
  const opening = spawn(command, [address], { stdio: "ignore", detached: true });
  opening.unref(); // the user's browser stays when the application ends
  await new Promise<void>((resolve, reject) => {
    opening.on("error", reject);
    opening.on("exit", (code) => {
      if (code === 0) resolve();
      else reject(new Error(`Nothing could open this address (${command} answered ${code})`));
    });
    setTimeout(resolve, FAILURE_MS).unref();
  });
}

/** Returns the normalised address. Throws for one that must not be passed to another program. */
export function checkExternalUrl(url: string): string {
  const { protocol, href } = new URL(url);
  if (!ALLOWED.includes(protocol)) {
    throw new Error(`Addresses with "${protocol}" are not opened outside the application`);
  }
  return href;
}
