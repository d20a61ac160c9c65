/**
 * Runs at most `atOnce` tasks at the same time. Further tasks wait, and start in the order of their
 * arrival.
 */
export function limitConcurrency(
  atOnce: number,
): <Result>(task: () => Promise<Result>) => Promise<Result> {
  const waiting: (() => void)[] = [];
  let unfinished = 0;
  return async (task) => {
    if (++unfinished > atOnce) await new Promise<void>((go) => waiting.push(go));
    try {
      return await task();
    } finally {
      unfinished -= 1;
      waiting.shift()?.();
    }
  };
}
