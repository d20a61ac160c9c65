/** Pairs of ports: what is posted on one end arrives at the other, as a copy and in order. */
import { MessageChannel, type MessagePort } from "node:worker_threads";
import type { Port } from "./desktop.ts";
import { Listeners } from "./listeners.ts";

export function createPortPair(): readonly [Port, Port] {
  const { port1, port2 } = new MessageChannel();
  return [asPort(port1), asPort(port2)];
}

function asPort(port: MessagePort): Port {
  const listeners = new Listeners<{ message: unknown; close: void }>();
  let isClosed = false;
  port.on("close", () => {
    isClosed = true;
    listeners.emit("close", undefined);
  });
  return {
    postMessage: (value) => port.postMessage(value),
    start() {
      if (port.listenerCount("message") > 0) return;
      port.on("message", (value) => listeners.emit("message", value)); // starts the delivery
      port.unref(); // an open port alone must not keep the process running
    },
    close: () => port.close(),
    on(event: "message" | "close", listener: (value: unknown) => void) {
      const stop = listeners.on(event, listener);
      // The port may have closed on its way to the process or page that adds this listener.
      if (event === "close" && isClosed) queueMicrotask(() => listener(undefined));
      return stop;
    },
  };
}
