/**
 * Passes ports to a helper or a page, whose channel carries only messages. A port stays in its own
 * process. The other side gets another port, and both are connected under a common number. All
 * other messages cross the channel unchanged, so a helper also works with a plain `fork`.
 */
import type { Port } from "./desktop.ts";

/**
 * Marks the messages between connected ports. The application never uses this name in a message.
 */
const PORT = "port:number";

export interface PortMessage {
  readonly [PORT]: number;
  readonly value?: unknown;
  readonly isClosed?: boolean;
}
export interface Handover {
  readonly "port:handover": readonly number[];
  readonly data: unknown;
}
export const isHandover = (message: unknown): message is Handover =>
  typeof message === "object" && message !== null && "port:handover" in message;

export class PortRelay {
  readonly #send: (message: PortMessage) => void;
  readonly #ports = new Map<unknown, Port>();

  constructor(send: (message: PortMessage) => void) {
    this.#send = send;
  }

  /** Connects a port of this process with the one that has the same number in the other process. */
  join(number: number, port: Port): void {
    this.#ports.set(number, port);
    port.on("message", (value) => this.#send({ [PORT]: number, value }));
    port.on("close", () => {
      if (this.#ports.delete(number)) this.#send({ [PORT]: number, isClosed: true });
    });
    port.start();
  }

  /** Returns whether the message was for a port. */
  receive(message: unknown): boolean {
    if (typeof message !== "object" || message === null || !(PORT in message)) return false;
    const portMessage = message as PortMessage;
    const port = this.#ports.get(portMessage[PORT]);
    if (portMessage.isClosed === true) {
      this.#ports.delete(portMessage[PORT]);
      port?.close();
    } else {
      port?.postMessage(portMessage.value);
    }
    return true;
  }

  /** Must be called when the other side has ended. */
  closeAll(): void {
    for (const port of this.#ports.values()) port.close();
    this.#ports.clear();
  }
}
