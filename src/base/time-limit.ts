/** Rejects if the work takes longer than the time limit. The work itself is not stopped. */
export async function withTimeLimit<T>(limitMs: number, work: Promise<T> | T): Promise<T> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => {
    late.reject(new Error(`Not finished within ${limitMs} ms`));
  }, limitMs);
  return await Promise.race([work, late.promise]).finally(() => clearTimeout(timer));
}
