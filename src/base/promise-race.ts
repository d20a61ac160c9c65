/**
 * Waits for the first of several promises, some of which can stay pending for days. In a loop,
 * `Promise.race` would take more and more memory, because its callbacks stay at a pending promise.
 *
 * Only Zero, the sync client, uses this module: `dev/bundle.ts` puts it in the place of Zero's own.
 */
type Race = Pick<PromiseWithResolvers<unknown>, "resolve" | "reject">;

/** The races that wait for each pending promise. */
const waiting = new WeakMap<Promise<unknown>, Set<Race>>();

/** Resolves with the key and the result of the promise that is the first to resolve. */
export async function promiseRace(promises: Readonly<Record<string, Promise<unknown>>>) {
  const { promise: first, resolve, reject } = Promise.withResolvers();
  const stops = Object.entries(promises).map(([key, promise]) =>
    join(promise, {
      resolve: (result) => resolve({ key, status: "fulfilled", result }),
      reject,
    }),
  );
  try {
    return await first;
  } finally {
    for (const stop of stops) stop();
  }
}

/** Returns a function that removes the race from the promise. */
function join(promise: Promise<unknown>, race: Race): () => void {
  const races = waiting.get(promise) ?? watch(promise);
  races.add(race);
  return () => void races.delete(race);
}

function watch(promise: Promise<unknown>): Set<Race> {
  const races = new Set<Race>();
  waiting.set(promise, races);
  const settle = (how: keyof Race) => (value: unknown) => {
    waiting.delete(promise); // a later race has to ask the promise again
    for (const race of races) race[how](value);
  };
  promise.then(settle("resolve"), settle("reject"));
  return races;
}
