/**
 * Gives the main window's page a message port to the desktop's RPC server. Only pages of the
 * product get one, and it closes when the page navigates.
 */
import {
  RPC_PORT_CHANNEL,
  RPC_PORT_REQUEST_CHANNEL,
} from "../../contract/desktop-contract/channels.ts";
import { shouldExposeDesktopApi } from "../../contract/desktop-contract/pages-with-api.ts";
import type { Page, PageChannels, Port, Sender, Stop } from "../../platform/desktop.ts";

/** A page that asks twice within this time gets one port. */
const RPC_PORT_REREQUEST_WINDOW_MS = 250;
const RPC_PORT_REQUEST_ID_MAX_LENGTH = 64;

export interface PortRequestOptions {
  readonly pageChannels: PageChannels;
  readonly createPortPair: () => readonly [Port, Port];
  /** The id of the main window's page. Undefined while there is no window. */
  readonly getAllowedWebContentsId: () => number | undefined;
  readonly now?: () => number;
  /** Connects the port with the RPC server. If it throws, the port is closed. */
  readonly bind: (port: Port) => void;
}

interface HandOut {
  readonly port: Port;
  readonly at: number;
  readonly requestId: string | undefined;
}

export function answerPortRequests(options: PortRequestOptions): Stop {
  const { now = Date.now } = options;
  const latest = new Map<number, HandOut>();

  return options.pageChannels.listen(RPC_PORT_REQUEST_CHANNEL, (sender, payload) => {
    if (!isTrustedRpcPortSender(sender, options.getAllowedWebContentsId())) {
      console.warn("[security] ignored rpc-port-request from untrusted sender");
      return;
    }
    const { page } = sender;
    const requestId = readRequestId(payload);
    const previous = latest.get(page.id);
    const isRepeated = requestId === undefined || requestId === previous?.requestId;
    if (previous && isRepeated && now() - previous.at < RPC_PORT_REREQUEST_WINDOW_MS) return;

    const port = handOffRpcPort(page, requestId, options);
    if (port === undefined) return;
    latest.set(page.id, { port, at: now(), requestId });
    closeRpcPortWithPage(port, page, () => {
      if (latest.get(page.id)?.port === port) latest.delete(page.id);
    });
  });
}

function isTrustedRpcPortSender({ page, frame }: Sender, allowedId: number | undefined): boolean {
  return page.id === allowedId && frame?.isTop === true && shouldExposeDesktopApi(frame.url);
}

function readRequestId(payload: unknown): string | undefined {
  const isId =
    typeof payload === "string" &&
    payload.length > 0 &&
    payload.length <= RPC_PORT_REQUEST_ID_MAX_LENGTH;
  return isId ? payload : undefined;
}

/**
 * Sends one end of a new port to the page and returns the server's end. Undefined if that fails.
 */
function handOffRpcPort(
  page: Page,
  requestId: string | undefined,
  { createPortPair, bind }: PortRequestOptions,
): Port | undefined {
  const [kept, sent] = createPortPair();
  const closeBoth = () => {
    kept.close();
    sent.close();
  };
  try {
    page.sendPort(RPC_PORT_CHANNEL, requestId === undefined ? null : { requestId }, sent);
  } catch (error) {
    console.warn("[desktop-rpc] failed to transfer rpc port", error);
    closeBoth();
    return undefined;
  }
  try {
    bind(kept);
  } catch (error) {
    console.warn("[desktop-rpc] failed to bind rpc port", error);
    closeBoth();
    return undefined;
  }
  return kept;
}

/**
 * Closes the port when its document is gone. The next document may ask for a port in its first
 * script, before this port reports that it is closed. So `forget` is called at once.
 */
function closeRpcPortWithPage(port: Port, page: Page, forget: () => void): void {
  const close = () => {
    forget();
    port.close();
  };
  const stops = [
    page.on("closed", close),
    page.on("navigated", close),
    page.on("processGone", close),
  ];
  port.on("close", () => {
    forget();
    stops.forEach((stop) => stop());
  });
}
