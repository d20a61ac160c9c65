/** One page of the application: what it loads, what happens to it, and the road to its bridge. */
import type { Page, PageEvents, Sender } from "../desktop.ts";
import { Listeners } from "../listeners.ts";
import type { Browser, BrowserWindow } from "./browser.ts";
import type { PageCalls } from "./page-channels.ts";
import { openPageLink, type BridgeSettings, type PageLink } from "./page-link.ts";

export interface ChromiumPage extends Page {
  /** Runs a function, which travels as text, in the bridge world; fails when the page leaves. */
  readonly runInBridgeWorld: PageLink["run"];
}

let lastId = 0;

export function createPage(
  browser: Browser,
  channels: PageCalls,
  opening: Promise<BrowserWindow>,
  settings: BridgeSettings,
): ChromiumPage {
  const events = new Listeners<PageEvents>();
  const id = ++lastId;
  let url = "";
  let isClosed = false;
  let link: PageLink | undefined;

  const prepare = async () => {
    const window = await opening;
    const { devTools, targetId } = window;
    void window.closed.then(() => {
      isClosed = true;
      events.emit("closed", {});
    });
    devTools.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId !== undefined) return;
      url = frame.url + (frame.urlFragment ?? "");
      events.emit("navigated", { url });
    });
    devTools.on("Page.navigatedWithinDocument", (navigated) => {
      if (navigated.frameId !== targetId) return;
      url = navigated.url;
      events.emit("navigatedInPage", { url });
    });
    link = await openPageLink(window, settings);
    channels.serve(link, (): Sender => ({ page, frame: { url, isTop: true } }));
    return { devTools, link };
  };
  const prepared = prepare();
  prepared.catch(() => {}); // each call below fails with it

  const page: ChromiumPage = {
    id,
    get url() {
      return url;
    },
    get isClosed() {
      return isClosed;
    },
    posture: { contextIsolation: true, sandbox: browser.hasSandbox, nodeIntegration: false },
    load: async (address) => {
      const { devTools } = await prepared;
      const { errorText } = await devTools.send("Page.navigate", { url: address });
      if (errorText) throw new Error(`${errorText}: ${address}`);
    },
    openDeveloperTools: () => {},
    send: (channel, ...values) => link?.send(["push", channel], values),
    sendPort: () => {
      throw new Error("not built");
    },
    on: (event, listener) => events.on(event, listener),
    runInBridgeWorld: (fn, ...values) => prepared.then((ready) => ready.link.run(fn, ...values)),
  };
  return page;
}
