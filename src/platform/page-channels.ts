/** The channels on which pages call the main process. All pages share them. */
import { errorMessage } from "../base/error-cause.ts";
import type { PageChannels, Sender, Stop } from "./desktop.ts";
import { Listeners } from "./listeners.ts";

type Answer = (sender: Sender, ...values: unknown[]) => unknown;

export type MessageHead = readonly [kind: string, ...unknown[]];
/** A message from a page's document to the main process. */
export interface LinkMessage {
  readonly head: readonly unknown[];
  readonly values: readonly unknown[];
  /** Has no effect if the document that sent the message is gone. */
  readonly reply: (head: MessageHead, values: readonly unknown[]) => void;
}
export interface LinkMessages {
  on(kind: string, listener: (message: LinkMessage) => void): Stop;
}

export interface PageCalls extends PageChannels {
  /** `sender` must return what the browser knows about the page, never what the page says. */
  serve(link: LinkMessages, sender: () => Sender): void;
}

/**
 * Length limit of an error message. It may quote the values of the call, which can have any size.
 */
const LONGEST_FAILURE = 65_536;

export function createPageChannels(): PageCalls {
  const handlers = new Map<string, Answer>();
  const listeners = new Listeners<Record<string, readonly [Sender, ...unknown[]]>>();

  const answerCall = async (sender: Sender, { head, values, reply }: LinkMessage) => {
    const [call, channel] = head as [number, string];
    try {
      const answer = handlers.get(channel);
      if (!answer) throw new Error(`Nothing answers on the channel "${channel}"`);
      reply(["answer", call], [await answer(sender, ...values)]);
    } catch (error) {
      reply(["failure", call], [errorMessage(error).slice(0, LONGEST_FAILURE)]);
    }
  };

  return {
    handle: (channel, answer) => {
      if (handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already`);
      handlers.set(channel, answer);
      return () => {
        if (handlers.get(channel) === answer) handlers.delete(channel);
      };
    },
    listen: (channel, listener) => listeners.on(channel, (values) => listener(...values)),
    serve: (link, sender) => {
      link.on("call", (letter) => void answerCall(sender(), letter));
      link.on("send", ({ head: [channel], values }) => {
        listeners.emit(channel as string, [sender(), ...values]);
      });
    },
  };
}
