/** Turns functions that throw into effects that fail. */
import { Effect } from "effect";

/**
 * Only errors of the classes in `refusals` become failures. Any other error is a bug, and is
 * thrown.
 */
export function refusedWith<A, Classes extends readonly (new (...values: never) => unknown)[]>(
  decide: () => A,
  ...refusals: Classes
): Effect.Effect<A, InstanceType<Classes[number]>> {
  return Effect.suspend(() => {
    try {
      return Effect.succeed(decide());
    } catch (error) {
      if (!refusals.some((refusal) => error instanceof refusal)) throw error;
      return Effect.fail(error as InstanceType<Classes[number]>);
    }
  });
}
