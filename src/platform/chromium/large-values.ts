/**
 * The quick road for large bytes to one page: the protocol carries only text, so the page fetches
 * them from a server on this machine, at an address that nobody else can guess. A transfer can break
 * off, so the bytes stay until the page says that it has them.
 */
import { randomUUID } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

export interface LargeValues {
  /** Nothing can be offered before. */
  readonly listening: Promise<void>;
  offer(bytes: Uint8Array): { readonly url: string; readonly length: number };
  /** Answers the bytes, for a page that could not fetch them. */
  withdraw(url: string): Uint8Array | undefined;
  withdrawAll(): void;
  close(): void;
}

export function serveLargeValues(): LargeValues {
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
      offered.set(path, bytes.slice()); // the sender may write into them again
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
