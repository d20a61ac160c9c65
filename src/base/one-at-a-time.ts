/** Runs tasks one after the other, with a queue for each key. */

/**
 * Maps each key to a promise that resolves when the key's last task ends. Can be a `Map` or a
 * `WeakMap`.
 */
interface QueueTails<Key> {
  get(key: Key): Promise<void> | undefined;
  set(key: Key, tail: Promise<void>): unknown;
  delete(key: Key): unknown;
}

/**
 * Runs the task when all earlier tasks of its key have succeeded or failed. A key without tasks has
 * no entry in `tails`.
 */
export function oneAtATime<Key, Result>(
  tails: QueueTails<Key>,
  key: Key,
  task: () => Promise<Result>,
): Promise<Result> {
  const result = (tails.get(key) ?? Promise.resolve()).then(task);
  const leave = () => {
    if (tails.get(key) === tail) tails.delete(key);
  };
  const tail = result.then(leave, leave);
  tails.set(key, tail);
  return result;
}
