/**
 * The effect library inside a plugin's isolate, for the effects and schemas with which a connector may
 * answer. With the plugin's own copy, which finds no timers, a long effect would never end.
 */
import { Cause, Clock, Effect, Exit, Schema, Scheduler } from "effect";

export { useWait } from "./timers.ts";

const [clock, scheduler] = [Clock.make(), new Scheduler.MixedScheduler(2048)];

export async function run<A, E>(effect: Effect.Effect<A, E>): Promise<A> {
  const inTurns = Effect.withScheduler(Effect.withClock(effect, clock), scheduler);
  const exit = await Effect.runPromiseExit(inTurns);
  if (Exit.isSuccess(exit)) return exit.value;
  throw Cause.squash(exit.cause);
}

export const decode = <A, I>(schema: Schema.Schema<A, I>, value: unknown): Promise<A> =>
  run(Schema.decodeUnknown(schema)(value));
