/**
 * How the main process answers the window: a payload is decoded before anything is done with it. All
 * handlers and listeners of the bridge channels are registered through these two functions.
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
 * Answers one request channel. The answer may be a promise or an effect; a failure reaches the page
 * with its own message. A payload that does not decode fails the call, with every failing path. Only
 * the first value is decoded: the few channels with further ones get these as they came.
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
 * Hears one channel on which the page only tells. A payload that does not decode changes nothing; its
 * message is not logged, because it repeats the value, which can be a token.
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
      // Uncaught, it would end the main process.
      console.error(`[main] A message on ${DesktopSendChannels[name]} failed:`, error);
    }
  });
}
