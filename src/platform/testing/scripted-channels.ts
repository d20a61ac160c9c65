/** The channels on which pages call the main process, without a browser. */
import type { PageChannels, Sender } from "../desktop.ts";
import { Listeners } from "../listeners.ts";
import { copyValues } from "./copy-values.ts";

export interface ScriptedChannels extends PageChannels {
  invoke(sender: Sender, channel: string, values: readonly unknown[]): Promise<unknown>;
  send(sender: Sender, channel: string, values: readonly unknown[]): void;
}

export function createScriptedChannels(): ScriptedChannels {
  const handlers = new Map<string, (sender: Sender, ...values: unknown[]) => unknown>();
  const listeners = new Listeners<Record<string, readonly [Sender, ...unknown[]]>>();
  return {
    handle(channel, answer) {
      if (handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already`);
      handlers.set(channel, answer);
      return () => {
        if (handlers.get(channel) === answer) handlers.delete(channel);
      };
    },
    listen: (channel, listener) => listeners.on(channel, (values) => listener(...values)),
    async invoke(sender, channel, values) {
      const sent = copyValues(values);
      await Promise.resolve(); // the page goes on first
      const answer = handlers.get(channel);
      if (answer === undefined) throw new Error(`Nothing answers on the channel "${channel}"`);
      try {
        return copyValues([await answer(sender, ...sent)])[0];
      } catch (error) {
        throw new Error(error instanceof Error ? error.message : String(error)); // no more gets through
      }
    },
    send: (sender, channel, values) => listeners.emit(channel, [sender, ...copyValues(values)]),
  };
}
