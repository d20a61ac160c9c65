/**
 * Notices a page that does not respond, as in an endless loop. The user cannot close its window:
 * while DevTools is connected, the browser waits for the page for ever.
 */
import type { BrowserWindow } from "./browser-windows.ts";
import type { DevToolsSession } from "./devtools-pipe.ts";

const CHECK_INTERVAL_MS = 5_000;
/**
 * How many checks in a row find no answer before a page is reported. Checks are counted and not
 * seconds, because the computer may have been asleep.
 */
const MAX_UNANSWERED_CHECKS = 3;
/** How many checks later an unresponsive page is reported again. */
const CHECKS_BETWEEN_REPORTS = 12;

/**
 * Reports a page that does not respond, again each minute. `isOver` is aborted when the page
 * responds or closes, and before the next report.
 */
export function watchUnresponsivePage(
  { devTools, targetId, closed }: BrowserWindow,
  report: (isOver: AbortSignal) => void,
): void {
  let isAsked = false;
  let unansweredChecks = 0;
  let hasDialog = false;
  // While the page waits for this document, it cannot be checked.
  let awaitedDocument: string | undefined;
  let reported = new AbortController();

  const onAnswer = () => {
    isAsked = false;
    unansweredChecks = 0;
    reported.abort();
  };
  const check = () => {
    if (!isAsked) {
      isAsked = true;
      devTools.send("Runtime.evaluate", { expression: "0" }).then(onAnswer, onAnswer);
      return;
    }
    unansweredChecks = hasDialog || awaitedDocument !== undefined ? 0 : unansweredChecks + 1;
    if (unansweredChecks < MAX_UNANSWERED_CHECKS) return;
    unansweredChecks -= CHECKS_BETWEEN_REPORTS;
    reported.abort();
    reported = new AbortController();
    report(reported.signal);
  };
  const checks = setInterval(check, CHECK_INTERVAL_MS);
  void closed.then(() => {
    clearInterval(checks);
    reported.abort();
  });

  devTools.on("Page.javascriptDialogOpening", () => (hasDialog = true));
  devTools.on("Page.javascriptDialogClosed", () => (hasDialog = false));
  devTools.on("Inspector.targetCrashed", () => (awaitedDocument = "the next one"));
  devTools.on("Network.requestWillBeSent", ({ requestId, type, frameId }) => {
    if (type === "Document" && frameId === targetId) awaitedDocument = requestId;
  });
  const isAnswered = ({ requestId }: { readonly requestId: string }) => {
    if (requestId === awaitedDocument) awaitedDocument = undefined;
  };
  devTools.on("Network.responseReceived", isAnswered);
  devTools.on("Network.loadingFailed", isAnswered);
}

/**
 * Kills the processes of all pages, because the browser does not say which one belongs to which
 * page. Its own command, `Page.crash`, is often refused for a page that does not respond.
 */
export async function endPageProcesses(browser: DevToolsSession): Promise<void> {
  const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
  for (const { type, id } of processInfo) {
    try {
      if (type === "renderer") process.kill(id, "SIGKILL");
    } catch {
      // The process has already ended.
    }
  }
}
