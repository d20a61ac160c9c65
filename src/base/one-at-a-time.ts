/** Queues of tasks, one for each key. */

/** By key, the end of the last task. A `Map` or a `WeakMap`. */
interface QueueTails<Key> {
  get(key: Key): Promise<void> | undefined;
  set(key: Key, tail: Promise<void>): unknown;
  delete(key: Key): unknown;
}

/** Runs the task when all earlier ones of its key have ended, well or not. An idle key leaves no entry. */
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
