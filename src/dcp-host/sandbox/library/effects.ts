/**
 * The effect library for a plugin's isolate. It runs the effects that a connector returns, and
 * decodes input with a connector's schemas. The plugin's own copy of the library would never finish
 * a long effect, since it finds no timers in the isolate.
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
