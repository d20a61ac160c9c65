/**
 * Where pages may go: every document is asked for here before its request leaves the browser. Also
 * hears of windows that the frame guards did not prevent, and stops what they load.
 */
import type { Protocol } from "devtools-protocol";
import type { Browser, BrowserWindow } from "./browser.ts";
import type { DevToolsSession } from "./devtools-pipe.ts";
import type { DocumentHooks } from "./web-session.ts";

/** What a page decides about itself; true stops it. */
export interface PagePolicy {
  leaves(url: string): boolean;
  isRedirected(url: string): boolean;
  opensWindow(url: string): void;
}

export interface Navigation {
  /**
   * Answers a function that loads an address without asking the page's policy. It completes when the
   * document has run its first scripts. No document comes before `ready`, but its request may wait
   * for that already, which saves time at the start.
   */
  watch(
    window: BrowserWindow,
    policy: PagePolicy,
    ready: Promise<unknown>,
  ): (url: string) => Promise<void>;
}

type Paused = Protocol.Fetch.RequestPausedEvent;

export function createNavigation(browser: Browser, hooks: DocumentHooks): Navigation {
  interface WatchedPage {
    readonly policy: PagePolicy;
    readonly ready: Promise<unknown>;
    mayLoad(loaderId?: string): boolean;
  }
  const pages = new Map<string, WatchedPage>(); // by their top frame

  const isStopped = ({ frameId, networkId, redirectedRequestId }: Paused, url: string): boolean => {
    const page = pages.get(frameId);
    if (!page) return false; // a frame within a page
    if (redirectedRequestId !== undefined) return page.policy.isRedirected(url);
    return !page.mayLoad(networkId) && page.policy.leaves(url);
  };

  browser.prepare(async (devTools) => {
    const openers = new Map<string, string>(); // of windows that pages opened, by their top frame
    devTools.on("Target.attachedToTarget", ({ targetInfo: { targetId, openerId } }) => {
      if (openerId !== undefined) openers.set(targetId, openerId);
    });
    const decide = async (paused: Paused) => {
      const { requestId, frameId, request } = paused;
      const url = request.url + (request.urlFragment ?? "");
      const opener = openers.get(frameId);
      if (opener !== undefined) {
        pages.get(opener)?.policy.opensWindow(url);
        await devTools.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
        await devTools.send("Target.closeTarget", { targetId: frameId });
      } else if (
        paused.responseStatusCode !== undefined ||
        paused.responseErrorReason !== undefined
      ) {
        await hooks.onResponse(devTools, paused);
      } else if (isStopped(paused, url)) {
        await devTools.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      } else {
        await pages.get(frameId)?.ready;
        await hooks.beforeRequest(devTools, url);
        await devTools.send("Fetch.continueRequest", { requestId });
      }
    };
    devTools.on("Fetch.requestPaused", (paused) => {
      decide(paused).catch((error: unknown) => {
        // Usually the page has gone meanwhile. If not, it must not wait for ever.
        const { requestId, request } = paused;
        const [address] = request.url.split("?", 1); // the rest can hold a ticket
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
      ],
    });
  });

  return {
    watch: ({ targetId, devTools, closed }, policy, ready) => {
      let ownUrl: string | undefined;
      let agreedLoaderId: string | undefined;
      devTools.on("Page.frameStartedNavigating", ({ frameId, url, loaderId, navigationType }) => {
        if (frameId !== targetId) return;
        // What the page showed before, it may show again.
        const isKnown = /^(reload|restore|history)/.test(navigationType);
        if (isKnown || url === ownUrl) agreedLoaderId = loaderId;
        if (url === ownUrl) ownUrl = undefined;
      });
      const mayLoad = (loaderId?: string) => loaderId === agreedLoaderId;
      pages.set(targetId, { policy, ready, mayLoad });
      void closed.then(() => pages.delete(targetId));
      return async (address) => {
        ownUrl = new URL(address).href;
        if (!/^(https?|file):/.test(ownUrl)) await ready; // it makes no request that could wait
        const isThere = nextDocument(devTools);
        const { errorText, loaderId } = await devTools.send("Page.navigate", { url: ownUrl });
        if (errorText) throw new Error(`${errorText.replace("net::", "")}: ${address}`);
        const isNewDocument = loaderId !== undefined; // or only another part of the present one
        if (isNewDocument) await Promise.race([isThere, closed]);
      };
    },
  };
}

/** Also completes when the page's process dies. */
function nextDocument(devTools: DevToolsSession): Promise<void> {
  return new Promise((resolve) => {
    let isNew = false;
    const stops = [
      devTools.on("Page.frameNavigated", ({ frame }) => {
        isNew ||= frame.parentId === undefined;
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
