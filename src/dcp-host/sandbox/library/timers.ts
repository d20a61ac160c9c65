/** Replaces the global timers for the bundled effect library, since an isolate has none. */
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
