/**
 * The bridge script of the window: it runs in a world of its own in every new document, before the
 * page's scripts, and offers the page API where the page may have it. Bundled into one file.
 */
import { shouldExposeDesktopApi } from "../contract/desktop-contract/pages-with-api.ts";
import { createDesktopApi } from "./desktop-api.ts";
import type { Bridge } from "./page-bridge-members.ts";
import { registerRpcPortRelay } from "./rpc-port-relay.ts";

/** Put there by the platform. */
declare const pageBridge: Bridge & { expose(globalName: string, api: object): void };

if (shouldExposeDesktopApi(window.location.href)) {
  pageBridge.expose("halvex", { desktop: createDesktopApi(pageBridge) });
  registerRpcPortRelay(pageBridge, window);
}
