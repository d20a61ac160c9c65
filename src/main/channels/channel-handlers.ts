/**
 * Registers handlers for the page's requests and one-way messages. Each payload is decoded before
 * its handler runs, but nothing here checks who has sent it. Handlers that need this check call
 * `isTrustedSender` from `trusted-sender.ts`.
 */
import { Effect, Schema } from "effect";
import {
  DesktopInvokeChannels,
  DesktopSendChannels,
} from "../../contract/desktop-contract/channels.ts";
import type { PageChannels, Sender, Stop } from "../../platform/desktop.ts";

/** The schema of a channel without a payload. */
export const NoPayload = Schema.Undefined;

/**
 * Registers the handler of a request channel. `answer` returns a value, a promise or an effect. If
 * it fails, the page gets the error's message. An invalid payload fails the call with an error that
 * names every invalid field. Only the first value is decoded: the few channels with further values
 * get them unchecked.
 */
export function handleRequest<Payload, Sent>(
  channels: PageChannels,
  name: keyof typeof DesktopInvokeChannels,
  payloadSchema: Schema.Schema<Payload, Sent>,
  answer: (payload: Payload, sender: Sender, ...further: readonly unknown[]) => unknown,
): Stop {
  const decode = Schema.decodeUnknownSync(payloadSchema, { errors: "all" });
  return channels.handle(DesktopInvokeChannels[name], async (sender, payload, ...further) => {
    const answered = answer(decode(payload), sender, ...further);
    return Effect.isEffect(answered)
      ? await Effect.runPromise(answered as Effect.Effect<unknown, unknown>)
      : await answered;
  });
}

/**
 * Registers the listener of a one-way channel. An invalid payload is ignored without a log entry,
 * because the decoding error repeats the value, which can be a token.
 */
export function handleMessage<Payload, Sent>(
  channels: PageChannels,
  name: keyof typeof DesktopSendChannels,
  payloadSchema: Schema.Schema<Payload, Sent>,
  listener: (payload: Payload, sender: Sender) => void,
): Stop {
  const decode = Schema.decodeUnknownEither(payloadSchema);
  return channels.listen(DesktopSendChannels[name], (sender, payload) => {
    const decoded = decode(payload);
    if (decoded._tag === "Left") return;
    try {
      listener(decoded.right, sender);
    } catch (error) {
      // An uncaught error would end the main process.
      console.error(`[main] A message on ${DesktopSendChannels[name]} failed:`, error);
    }
  });
}
