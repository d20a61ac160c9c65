/** Decides where pages may go: each request of a document waits until the application was asked. */
import type { Protocol } from "devtools-protocol";
import type { BrowserWindow } from "./browser-windows.ts";
import type { Browser } from "./browser.ts";
import { watchDepartures, type Departures } from "./departures.ts";
import type { DevToolsSession } from "./devtools-pipe.ts";
import { loadDespiteCrashes } from "./lost-loads.ts";
import { canBeShown } from "./profile.ts";
import type { DocumentHooks } from "./web-session.ts";

/** Asks the application about a page. True means that the navigation must be stopped. */
export interface PagePolicy {
  readonly stopsNavigation: (url: string) => boolean;
  readonly stopsRedirect: (url: string) => boolean;
  readonly onFrameBlocked: (url: string) => void;
}

export interface Navigation {
  /** Returns the function that loads an address. No document is loaded before `ready` resolves. */
  watch(window: BrowserWindow, policy: PagePolicy, ready: Promise<unknown>): Departures["load"];
}

type Paused = Protocol.Fetch.RequestPausedEvent;
interface WatchedPage {
  readonly policy: PagePolicy;
  readonly ready: Promise<unknown>;
  readonly departures: Departures;
}

export function createNavigation(browser: Browser, hooks: DocumentHooks): Navigation {
  const pages = new Map<string, WatchedPage>(); // by the id of their top frame

  const isRequestStopped = ({ frameId, networkId, redirectedRequestId }: Paused, url: string) => {
    const page = pages.get(frameId);
    // This frame lies within a page, or belongs to an unwanted window, which must not load.
    if (!page) return browser.isStrayWindow(frameId);
    if (redirectedRequestId !== undefined) return page.policy.stopsRedirect(url);
    return page.departures.isStopped(url, networkId);
  };
  /**
   * A redirect to another program's URL scheme causes no further request, so the application is
   * asked at the redirect itself.
   */
  const isResponseStopped = (paused: Paused) => {
    const page = pages.get(paused.frameId);
    const target = paused.resourceType === "Document" ? redirectTarget(paused) : undefined;
    if (target === undefined || canBeShown(target)) return false;
    // The request does not say which page the frame belongs to, so all pages report the blocked
    // address. Usually there is only one page.
    if (page) page.policy.stopsNavigation(target);
    else for (const { policy } of pages.values()) policy.onFrameBlocked(target);
    return true;
  };
  const decide = async (devTools: DevToolsSession, paused: Paused) => {
    const { requestId, frameId, request, responseStatusCode, responseErrorReason } = paused;
    const url = request.url + (request.urlFragment ?? "");
    const isResponse = responseStatusCode !== undefined || responseErrorReason !== undefined;
    if (isResponse ? isResponseStopped(paused) : isRequestStopped(paused, url)) {
      await devTools.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    } else if (isResponse) {
      await hooks.onResponse(devTools, paused);
    } else {
      await pages.get(frameId)?.ready;
      await hooks.beforeRequest(devTools, url);
      await devTools.send("Fetch.continueRequest", { requestId });
    }
  };

  let newestBrowser: DevToolsSession;
  browser.prepare(async (devTools) => {
    newestBrowser = devTools;
    devTools.on("Fetch.requestPaused", (paused) => {
      decide(devTools, paused).catch((error: unknown) => {
        // Usually the page is gone. If not, fail its request, so that it does not wait for ever.
        const { requestId, request } = paused;
        const [address] = request.url.split("?", 1); // the query may contain a sign-in ticket
        devTools.send("Fetch.failRequest", { requestId, errorReason: "Failed" }).then(
          () => console.warn(`${address} could not be loaded:`, error),
          () => {},
        );
      });
    });
    await devTools.send("Fetch.enable", {
      patterns: [
        { urlPattern: "*", resourceType: "Document", requestStage: "Request" },
        { urlPattern: "http*", resourceType: "Document", requestStage: "Response" },
        // Scripts of workers.
        { urlPattern: "http*", resourceType: "Other", requestStage: "Response" },
      ],
    });
  });

  return {
    watch: (window, policy, ready) => {
      const { isHeadless } = browser;
      const departures = watchDepartures(window, {
        stopsNavigation: policy.stopsNavigation,
        ready,
        isHeadless,
      });
      pages.set(window.targetId, { policy, ready, departures });
      void window.closed.then(() => pages.delete(window.targetId));
      const ownBrowser = newestBrowser;
      let loads = 0;
      return (url) => {
        const own = ++loads;
        const load = () => departures.load(url);
        return loadDespiteCrashes(ownBrowser, window.devTools, load, () => own === loads);
      };
    },
  };
}

function redirectTarget({ request, responseStatusCode = 0, responseHeaders = [] }: Paused) {
  if (responseStatusCode < 300 || responseStatusCode >= 400) return undefined;
  const location = responseHeaders.find(({ name }) => name.toLowerCase() === "location");
  return location && URL.parse(location.value, request.url)?.href;
}
