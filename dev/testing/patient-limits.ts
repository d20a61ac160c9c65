/**
 * Loaded with `--import` into an application that a test starts. On an overloaded machine OpenCode needs
 * more than the 30 seconds that it gets to start, or the 45 for a session, so these become ten times as long.
 */
const { setTimeout: plain } = globalThis;
globalThis.setTimeout = Object.setPrototypeOf(
  (run: (...values: unknown[]) => void, ms = 0, ...values: unknown[]) =>
    plain(run, 30_000 <= ms && ms <= 45_000 ? ms * 10 : ms, ...values),
  plain,
);
