/** Ports whose other end lies in the page. They end with the document that they were given to. */
import type { Port } from "../desktop.ts";
import type { Letter, PageLink } from "./page-link.ts";

export interface PagePorts {
  /** Answers false when the page has no document that could take it. */
  give(channel: string, value: unknown, port: Port): boolean;
}

export function openPagePorts(link: PageLink): PagePorts {
  const ports = new Map<number, Port>();
  let last = 0;

  link.on("portMessage", ({ head: [id], values: [value] }: Letter) => {
    ports.get(id as number)?.postMessage(value);
  });
  link.on("portClosed", ({ head: [id] }: Letter) => ports.get(id as number)?.close());
  link.onDocumentGone(() => {
    for (const port of ports.values()) port.close();
    ports.clear();
  });

  return {
    give: (channel, value, port) => {
      const id = ++last;
      if (!link.send(["port", channel, id], [value])) return false;
      ports.set(id, port);
      port.on("message", (message) => {
        if (ports.has(id)) link.send(["portMessage", id], [message]);
      });
      port.on("close", () => {
        if (ports.delete(id)) link.send(["portClosed", id], []);
      });
      port.start();
      return true;
    },
  };
}
