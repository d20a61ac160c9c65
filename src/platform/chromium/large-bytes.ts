/**
 * Sends large byte arrays to a page. DevTools carries only text, which would be slow. So the page
 * fetches the bytes from a server on this machine, at an address that nobody else can guess. A
 * transfer can fail, so the bytes are kept until the page says that it has them.
 */
import { randomUUID } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

export interface LargeValues {
  /** Must have resolved before the first call of `offer`. */
  readonly listening: Promise<void>;
  offer(bytes: Uint8Array): { readonly url: string; readonly length: number };
  /** Stops offering the bytes, and returns them for a page that could not fetch them. */
  withdraw(url: string): Uint8Array | undefined;
  withdrawAll(): void;
  close(): void;
}

export function serveLargeBytes(): LargeValues {
  const offered = new Map<string, Uint8Array>();
  const server = createServer((request, response) => {
    const path = request.url ?? "";
    const bytes = offered.get(path);
    if (!bytes) return response.writeHead(404).end();
    const headers = { "access-control-allow-origin": "*", "cache-control": "no-store" };
    response.writeHead(200, { ...headers, "content-length": bytes.length });
    return response.end(bytes);
  });
  server.unref();
  let origin = "";
  const listening = new Promise<void>((resolve, reject) => {
    server.once("error", reject).listen(0, "127.0.0.1", () => {
      origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
      resolve();
    });
  });
  return {
    listening,
    offer: (bytes) => {
      const path = `/${randomUUID()}`;
      offered.set(path, bytes.slice()); // a copy, because the sender may change the bytes
      return { url: origin + path, length: bytes.length };
    },
    withdraw: (url) => {
      const path = url.slice(origin.length);
      const bytes = offered.get(path);
      offered.delete(path);
      return bytes;
    },
    withdrawAll: () => offered.clear(),
    close: () => {
      server.close();
      server.closeAllConnections();
    },
  };
}
