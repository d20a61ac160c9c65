/** Waiting for a promise, but not for ever. */

/** Rejects when the time is over. The work itself goes on. */
export async function withTimeLimit<T>(limitMs: number, work: Promise<T> | T): Promise<T> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => {
    late.reject(new Error(`Not finished within ${limitMs} ms`));
  }, limitMs);
  return await Promise.race([work, late.promise]).finally(() => clearTimeout(timer));
}
