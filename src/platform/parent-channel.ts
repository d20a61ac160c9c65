/** A helper's end of its channel to the main process. Used by the entry files of helpers. */
import type { ParentChannel, ParentMessage } from "./desktop.ts";
import { Listeners } from "./listeners.ts";
import { isHandover, PortRelay } from "./port-relay.ts";
import { createPortPair } from "./ports.ts";

let opened: ParentChannel | undefined;

/**
 * Returns undefined in a process that was not started as a helper. From the first call on, the
 * helper ends when the main process ends.
 */
export function parentChannel(): ParentChannel | undefined {
  if (process.send === undefined) return undefined;
  return (opened ??= open());
}

function open(): ParentChannel {
  const listeners = new Listeners<{ message: ParentMessage }>();
  const send = (message: unknown) => void process.send?.(message, undefined, undefined, () => {});
  const relay = new PortRelay(send);
  // Not process.exit(), which a busy isolate can delay.
  const end = () => process.kill(process.pid, "SIGKILL");
  process.on("disconnect", end);
  if (!process.connected) end(); // the main process ended while this helper was loading

  const receive = (message: unknown) => {
    if (relay.receive(message)) return;
    if (!isHandover(message)) return listeners.emit("message", { data: message, ports: [] });
    const ports = message["port:handover"].map((number) => {
      const [joined, handedOver] = createPortPair();
      relay.join(number, joined);
      return handedOver;
    });
    listeners.emit("message", { data: message.data, ports });
  };
  return {
    postMessage: send,
    on(event, listener) {
      // Node.js holds messages back until there is a listener.
      if (!process.listeners("message").includes(receive)) process.on("message", receive);
      return listeners.on(event, listener);
    },
  };
}
