/**
 * Loads a page again when the browser's network process has died meanwhile, as when memory runs out.
 * Chromium starts another one, but what the first was loading never comes: the load counts as aborted or
 * never ends, and the window stays white or shows a page without its scripts.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { DevToolsSession } from "./devtools-pipe.ts";

const BETWEEN_CHECKS_MS = 2_000;

/** `isNewest` tells whether no other load has begun since, which would be aborted. */
export async function loadDespiteCrashes(
  browser: DevToolsSession,
  load: () => Promise<void>,
  isNewest: () => boolean,
): Promise<void> {
  const hasCrashed = watchNetworkProcess(browser); // asks before the load begins, and does not wait
  for (;;) {
    const loading = load();
    const ended = loading.then(
      () => true,
      () => true,
    );
    let hasEnded = false;
    let isLost = false;
    while (!hasEnded && !isLost) {
      hasEnded = await Promise.race([ended, delay(BETWEEN_CHECKS_MS, false, { ref: false })]);
      isLost = await hasCrashed();
    }
    if (!isLost || !isNewest()) return loading;
    console.warn("[renderer] the browser's network process has died, so the page loads again");
  }
}

/** Returns a function that tells whether the process has died since the last call. */
function watchNetworkProcess(browser: DevToolsSession): () => Promise<boolean> {
  const find = () =>
    browser.send("SystemInfo.getProcessInfo").then(
      ({ processInfo }) =>
        processInfo.find(({ type }) => type.startsWith("network."))?.id ?? "none",
      () => undefined, // the browser has ended
    );
  let latest = find();
  return async () => {
    const before = await latest;
    const now = await (latest = find());
    return typeof before === "number" && now !== undefined && now !== before;
  };
}
