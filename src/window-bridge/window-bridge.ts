/**
 * The window's bridge script. In every new document it runs before the page's own scripts, isolated
 * from them, and adds the page API if the page may have it. It is bundled into one file.
 */
import { shouldExposeDesktopApi } from "../contract/desktop-contract/pages-with-api.ts";
import { createDesktopApi } from "./desktop-api.ts";
import type { Bridge } from "./page-bridge-members.ts";
import { registerRpcPortRelay } from "./rpc-port-relay.ts";

/** A global object that the platform sets before this script runs. */
declare const pageBridge: Bridge & { expose(globalName: string, api: object): void };

if (shouldExposeDesktopApi(window.location.href)) {
  pageBridge.expose("halvex", { desktop: createDesktopApi(pageBridge) });
  registerRpcPortRelay(pageBridge, window);
}
