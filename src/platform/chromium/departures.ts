/**
 * Asks a page's policy, once, before its top frame goes elsewhere. Most departures are held by their
 * request (`navigation.ts`) or by the frame guard. Here are also those that neither can hold.
 */
import type { BrowserWindow } from "./browser-windows.ts";
import type { DevToolsSession } from "./devtools-pipe.ts";
import { canBeShown } from "./profile.ts";

export interface Departures {
  /**
   * Loads an address without asking the policy, and completes when the document has run its first
   * scripts.
   */
  readonly load: (url: string) => Promise<void>;
  /** For the request of a document. */
  isStopped(url: string, loaderId: string | undefined): boolean;
}

export interface DepartureSettings {
  /** The policy; true stops the page. */
  readonly leaves: (url: string) => boolean;
  /** No document may come before. */
  readonly ready: Promise<unknown>;
  readonly isHeadless: boolean;
}

/** A later "Leave app?" is about something else, such as the window's closing. */
const QUESTION_MS = 5_000;

const makesRequest = (url: string) => /^(https?|file):/.test(url);

export function watchDepartures(
  { targetId, devTools, closed, emptyPageMark }: BrowserWindow,
  { leaves, ready, isHeadless }: DepartureSettings,
): Departures {
  /** Where the page is about to go. A verdict is kept, since asking can open another program. */
  let departure: { url: string; isStopped?: boolean; loaderId?: string } | undefined;
  let departedAt = 0;
  let ownUrl: string | undefined;
  let shownUrl = "";
  const verdict = () => departure !== undefined && (departure.isStopped ??= leaves(departure.url));

  devTools.on("Page.frameRequestedNavigation", ({ frameId, url, reason, disposition }) => {
    if (frameId !== targetId || disposition !== "currentTab") return;
    departure = reason === "reload" ? undefined : { url };
    departedAt = Date.now();
  });
  devTools.on("Page.frameStartedNavigating", ({ frameId, url, loaderId, navigationType }) => {
    if (frameId !== targetId || url.endsWith(emptyPageMark)) return;
    const announced = departure?.url === url && departure.loaderId === undefined;
    departure = { ...(announced && departure), url, loaderId };
    departedAt = Date.now();
    // What the page showed before, it may show again.
    if (navigationType !== "differentDocument" || url === ownUrl) departure.isStopped = false;
    if (url === ownUrl) ownUrl = undefined;
    // A frame of another site sends the page there, which its guard can only delay.
    if (!makesRequest(url) && verdict()) devTools.tell("Page.stopLoading");
  });
  devTools.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId !== undefined) return;
    const wasTooLate = departure?.loaderId === frame.loaderId && departure.isStopped === true;
    if (wasTooLate) comeBack().catch(() => {}); // told as any failed load
    else shownUrl = frame.url + (frame.urlFragment ?? "");
  });
  devTools.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
    if (frameId === targetId) shownUrl = url;
  });
  devTools.on("Page.javascriptDialogOpening", ({ type }) => {
    if (type === "beforeunload" && Date.now() - departedAt < QUESTION_MS && verdict()) {
      departure = undefined;
      devTools.tell("Page.handleJavaScriptDialog", { accept: false }); // it stays, so nothing is lost
    } else if (isHeadless) {
      // Nobody could answer, and the page would stand still.
      const accept = type === "alert" || type === "beforeunload";
      devTools.tell("Page.handleJavaScriptDialog", { accept });
    }
  });

  const load = async (address: string) => {
    const url = new URL(address).href;
    if (!canBeShown(url)) throw new Error(`ERR_UNKNOWN_URL_SCHEME: ${address}`);
    if (!makesRequest(url)) await ready; // a request waits by itself, which saves time at the start
    ownUrl = url;
    const isThere = nextDocument(devTools, emptyPageMark);
    const { errorText, loaderId } = await devTools.send("Page.navigate", { url });
    if (errorText) throw new Error(`${errorText.replace("net::", "")}: ${address}`);
    const isNewDocument = loaderId !== undefined; // or only another part of the present one
    if (isNewDocument) await Promise.race([isThere, closed]);
  };
  const comeBack = async () => {
    await load(shownUrl);
    await devTools.send("Page.resetNavigationHistory"); // or going back would show the refused page
  };
  return {
    load,
    isStopped: (url, loaderId) => {
      if (departure === undefined || departure.loaderId !== loaderId) return leaves(url);
      const isStopped = verdict();
      departure = undefined;
      return isStopped;
    },
  };
}

/** Also completes when the page's process dies. A new window's empty page may still be on its way. */
function nextDocument(devTools: DevToolsSession, emptyPageMark: string): Promise<void> {
  return new Promise((resolve) => {
    let isNew = false;
    const stops = [
      devTools.on("Page.frameNavigated", ({ frame }) => {
        isNew ||= frame.parentId === undefined && frame.urlFragment !== emptyPageMark;
      }),
      devTools.on("Page.domContentEventFired", () => isNew && stop()),
      devTools.on("Inspector.targetCrashed", () => stop()),
    ];
    const stop = () => {
      for (const stopListening of stops) stopListening();
      resolve();
    };
  });
}
