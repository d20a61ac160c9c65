/** Limits how often a helper process that keeps dying is started again. */

const WINDOW_MS = 60_000;
const MAX_RESPAWNS = 3;

/**
 * Returns a function that must be called before each start. It throws the error that `refusal`
 * returns if there were too many restarts within the last minute. The first start does not count,
 * and neither does a refused one.
 */
export function createRespawnLimit(refusal: (count: number, seconds: number) => Error): () => void {
  let firstSpawnDone = false;
  let respawnTimes: readonly number[] = [];
  return () => {
    if (!firstSpawnDone) {
      firstSpawnDone = true;
      return;
    }
    const now = Date.now();
    respawnTimes = respawnTimes.filter((time) => time >= now - WINDOW_MS);
    if (respawnTimes.length >= MAX_RESPAWNS) throw refusal(MAX_RESPAWNS, WINDOW_MS / 1_000);
    respawnTimes = [...respawnTimes, now];
  };
}
