/** The bundle of the effect library finds these where it looks for the global ones, which an isolate lacks. */
let wait: (ms: number) => Promise<unknown>;
let last = 0;
const live = new Map<number, () => void>();

export function useWait(given: typeof wait): void {
  wait = given;
}

export function setTimeout(run: () => void, ms = 0): number {
  const id = ++last;
  live.set(id, run);
  void wait(ms).then(() => live.delete(id) && run());
  return id;
}

export function clearTimeout(id: number): void {
  live.delete(id);
}
