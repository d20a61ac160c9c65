/**
 * Reports failed downloads. The browser's events are the same for a failure and for a download that
 * the user cancels. The browser's downloads page tells them apart: only a failure has a reason
 * there.
 */
import type { FailedDownload } from "../desktop.ts";
import type { Browser } from "./browser.ts";
import type { DevToolsSession } from "./devtools-pipe.ts";
import { scriptText } from "./script-text.ts";

interface ListedFailure extends FailedDownload {
  readonly id: string;
  readonly startedAt: number; // in seconds since 1970
}

/** Time limit for the downloads page to fill its list. */
const LIST_MS = 10_000;

export function watchDownloads(
  browser: Browser,
  report: (failures: readonly FailedDownload[]) => void,
): void {
  browser.prepare(async (all) => {
    const beganAt = Math.floor(Date.now() / 1000); // the list also has older downloads
    const told = new Set<string>();
    const look = async () => {
      const failures = (await listFailures(all)).filter(
        ({ id, startedAt }) => startedAt >= beganAt && !told.has(id),
      );
      for (const { id } of failures) told.add(id);
      if (failures.length > 0) report(failures);
    };
    all.on("Browser.downloadProgress", ({ state }) => {
      if (state === "canceled") look().catch(() => {}); // fails if the browser has ended
    });
    await all.send("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true });
  });
}

async function listFailures(all: DevToolsSession): Promise<readonly ListedFailure[]> {
  const hidden = { url: "about:blank", hidden: true, background: true };
  const { targetId } = await all.send("Target.createTarget", hidden);
  try {
    const { sessionId } = await all.send("Target.attachToTarget", { targetId, flatten: true });
    const page = all.attached(sessionId);
    await page.send("Page.navigate", { url: "chrome://downloads" });
    const { result } = await page.send("Runtime.evaluate", {
      expression: scriptText(readFailures, LIST_MS),
      awaitPromise: true,
      returnByValue: true,
    });
    return (result.value ?? []) as readonly ListedFailure[];
  } finally {
    all.tell("Target.closeTarget", { targetId });
  }
}

/** Sent to the downloads page as source text. Finds nothing if that page is built differently. */
async function readFailures(limitMs: number): Promise<readonly ListedFailure[]> {
  interface Item {
    readonly id: string;
    readonly started: number;
    readonly fileName: string;
    readonly lastReasonText: string;
  }
  const endsAt = performance.now() + limitMs;
  while (performance.now() < endsAt) {
    const list = document.querySelector("downloads-manager") as { items_?: Item[] } | null;
    const items = list?.items_ ?? [];
    if (items.length > 0) {
      return items
        .filter(({ lastReasonText }) => lastReasonText !== "")
        .map(({ id, started, fileName, lastReasonText }) => {
          return { id, startedAt: started, file: fileName, reason: lastReasonText };
        });
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  return [];
}
