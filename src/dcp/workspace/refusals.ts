/** Plain functions that refuse by throwing, as effects. */
import { Effect } from "effect";

/** Only the named errors become failures. Whatever else is thrown is a programming fault, and stays one. */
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
