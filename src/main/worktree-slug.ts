/**
 * Names the development builds of several checkouts differently, so that each has its own folders
 * and URL scheme.
 */
import { basename, dirname, resolve } from "node:path";

/** Made of the last two folder names of the checkout's path. */
export function desktopWorktreeSlug(checkout: string): string {
  const folder = resolve(checkout);
  const slug = `${basename(dirname(folder))}-${basename(folder)}`
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  return slug === "" ? "local" : slug;
}

/**
 * Returns a scheme without digits. Without a desktop environment, `xdg-open` would take links of a
 * scheme with a digit for files.
 */
export function developmentUrlScheme(worktreeSlug: string): string {
  const words = ["zero", "one", "two", "three", "four", "five", "six", "seven", "eight", "nine"];
  return `halvex-dev-${worktreeSlug.replaceAll(/\d/g, (digit) => words[Number(digit)] ?? digit)}`;
}
