/** Passes the message port of the desktop RPC on to the page, if the page may use it. */
import { RPC_PORT_CHANNEL } from "../contract/desktop-contract/channels.ts";
import { shouldExposeDesktopApi } from "../contract/desktop-contract/pages-with-api.ts";
import type { Bridge } from "./page-bridge-members.ts";

export function registerRpcPortRelay(bridge: Pick<Bridge, "on">, page: Window): void {
  bridge.on(RPC_PORT_CHANNEL, ({ values: [payload], ports: [port] }) => {
    if (port === undefined) return;
    if (!shouldExposeDesktopApi(page.location.href)) return port.close();
    const requestId = requestIdOf(payload);
    const message = { __halvexRpcPort: true, ...(requestId === undefined ? {} : { requestId }) };
    try {
      page.postMessage(message, page.location.origin, [port]);
    } catch (error) {
      console.warn("[desktop-rpc] failed to relay rpc port", error);
      port.close();
    }
  });
}

function requestIdOf(payload: unknown): string | undefined {
  const hasId = typeof payload === "object" && payload !== null && "requestId" in payload;
  return hasId && typeof payload.requestId === "string" ? payload.requestId : undefined;
}
