/**
 * Asks the application once before a page's top frame goes to another address. Usually the page
 * waits meanwhile, because `navigation.ts` holds the request of the new document, or because the
 * frame guard stops the page. This file also handles the cases in which neither can.
 */
import type { BrowserWindow } from "./browser-windows.ts";
import type { DevToolsSession } from "./devtools-pipe.ts";
import { canBeShown } from "./profile.ts";

export interface Departures {
  /**
   * Loads an address without asking the application first. Resolves when the document is parsed and
   * has run its first scripts.
   */
  readonly load: (url: string) => Promise<void>;
  /** Returns whether the request of a document must be stopped. */
  isStopped(url: string, loaderId: string | undefined): boolean;
}

export interface DepartureSettings {
  /** Asks the application. True means that the page must stay. */
  readonly stopsNavigation: (url: string) => boolean;
  /** No document is loaded before this resolves. */
  readonly ready: Promise<unknown>;
  readonly isHeadless: boolean;
}

/**
 * How long after a departure a "Leave app?" dialog can belong to it. A later dialog has another
 * cause, such as closing the window.
 */
const QUESTION_MS = 5_000;

const makesRequest = (url: string) => /^(https?|file):/.test(url);

export function watchDepartures(
  { targetId, devTools, closed, emptyPageMark }: BrowserWindow,
  { stopsNavigation, ready, isHeadless }: DepartureSettings,
): Departures {
  /**
   * Where the page is about to go. The application's answer is stored, because each time it is
   * asked, it may open the address in another program.
   */
  let departure: { url: string; isStopped?: boolean; loaderId?: string } | undefined;
  let departedAt = 0;
  let ownUrl: string | undefined;
  let shownUrl = "";
  const mustStop = () =>
    departure !== undefined && (departure.isStopped ??= stopsNavigation(departure.url));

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
    // Reloads, steps in the history and the application's own loads are always allowed.
    if (navigationType !== "differentDocument" || url === ownUrl) departure.isStopped = false;
    if (url === ownUrl) ownUrl = undefined;
    // A frame of another site can send the page to an address that needs no request. Only this
    // command stops that. The frame guard can just delay it.
    if (!makesRequest(url) && mustStop()) devTools.tell("Page.stopLoading");
  });
  devTools.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId !== undefined) return;
    const wasTooLate = departure?.loaderId === frame.loaderId && departure.isStopped === true;
    if (wasTooLate) comeBack().catch(() => {}); // a failure raises "loadFailed"
    else shownUrl = frame.url + (frame.urlFragment ?? "");
  });
  devTools.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
    if (frameId === targetId) shownUrl = url;
  });
  devTools.on("Page.javascriptDialogOpening", ({ type }) => {
    if (type === "beforeunload" && Date.now() - departedAt < QUESTION_MS && mustStop()) {
      departure = undefined;
      // The application refuses the address, so answer "Leave app?" with no.
      devTools.tell("Page.handleJavaScriptDialog", { accept: false });
    } else if (isHeadless) {
      // Without a display, nobody can answer the dialog, and the page would wait for ever.
      const accept = type === "alert" || type === "beforeunload";
      devTools.tell("Page.handleJavaScriptDialog", { accept });
    }
  });

  const load = async (address: string) => {
    const url = new URL(address).href;
    if (!canBeShown(url)) throw new Error(`ERR_UNKNOWN_URL_SCHEME: ${address}`);
    // A load with a request can start at once, which saves time: the request is held until `ready`
    // resolves.
    if (!makesRequest(url)) await ready;
    ownUrl = url;
    const isThere = nextDocument(devTools, emptyPageMark);
    const { errorText, loaderId } = await devTools.send("Page.navigate", { url });
    if (errorText) throw new Error(`${errorText.replace("net::", "")}: ${address}`);
    const isNewDocument = loaderId !== undefined; // otherwise only the fragment has changed
    if (isNewDocument) await Promise.race([isThere, closed]);
  };
  const comeBack = async () => {
    await load(shownUrl);
    // Otherwise the user could go back to the refused page.
    await devTools.send("Page.resetNavigationHistory");
  };
  return {
    load,
    isStopped: (url, loaderId) => {
      if (departure === undefined || departure.loaderId !== loaderId) return stopsNavigation(url);
      const isStopped = mustStop();
      departure = undefined;
      return isStopped;
    },
  };
}

/**
 * Resolves when the next document is parsed, or the page's process has ended. Ignores the empty
 * page of a new window, which may load only now.
 */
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
