/** Keeps a helper process that dies again and again from being started without end. */

const WINDOW_MS = 60_000;
const MAX_RESPAWNS = 3;

/**
 * Gives a function to call before each start; it throws the refusal when there were too many of late. The
 * first start does not count, and neither does a refused one.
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
