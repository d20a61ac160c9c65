/** The object store of the stand-in: it keeps what is sent to an upload address, by its name. */
import { buffer } from "node:stream/consumers";
import type { Route } from "./route.ts";

export function uploadsRoute(store: Map<string, Buffer>): Route {
  return async (request, response) => {
    const [, name] = /^\/uploads\/([\w-]+)$/.exec(request.url ?? "") ?? [];
    if (name === undefined || request.method !== "PUT") return false;
    store.set(name, await buffer(request));
    response.end();
    return true;
  };
}
