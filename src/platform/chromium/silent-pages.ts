/**
 * Notices a page that has stopped answering, as in an endless loop. Nobody could close its window then:
 * the browser waits for the page, and gives up only where nobody speaks with the page as we do.
 */
import type { BrowserWindow } from "./browser-windows.ts";
import type { DevToolsSession } from "./devtools-pipe.ts";

const BEAT_MS = 5_000;
/** Beats are counted and not seconds, since a computer that slept is no silent page. */
const SILENT_BEATS = 3;
/** So long after the first report comes the next one, and so on. */
const BEATS_BETWEEN_REPORTS = 12;

/** Each report holds until the page answers or the next report comes, which its signal tells. */
export function watchSilence(
  { devTools, targetId, closed }: BrowserWindow,
  report: (isOver: AbortSignal) => void,
): void {
  let isAsked = false;
  let silentBeats = 0;
  let hasDialog = false;
  let awaitedDocument: string | undefined; // until it comes, the browser passes on no question
  let reported = new AbortController();

  const hears = () => {
    isAsked = false;
    silentBeats = 0;
    reported.abort();
  };
  const beat = () => {
    if (!isAsked) {
      isAsked = true;
      devTools.send("Runtime.evaluate", { expression: "0" }).then(hears, hears);
      return;
    }
    silentBeats = hasDialog || awaitedDocument !== undefined ? 0 : silentBeats + 1;
    if (silentBeats < SILENT_BEATS) return;
    silentBeats -= BEATS_BETWEEN_REPORTS;
    reported.abort();
    reported = new AbortController();
    report(reported.signal);
  };
  const beats = setInterval(beat, BEAT_MS);
  void closed.then(() => {
    clearInterval(beats);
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
 * Ends the processes of all pages, for the browser does not tell which is whose. Its own command,
 * `Page.crash`, refuses while a page is about to go elsewhere, as a silent one often is.
 */
export async function endPageProcesses(browser: DevToolsSession): Promise<void> {
  const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
  for (const { type, id } of processInfo) {
    try {
      if (type === "renderer") process.kill(id, "SIGKILL");
    } catch {
      // It has just ended.
    }
  }
}
