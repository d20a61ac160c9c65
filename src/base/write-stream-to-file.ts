/** Saves a download without holding it in memory. */
import { open, rm } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

const BYTES_BETWEEN_COLLECTIONS = 4_000_000;
/** So much may arrive during a write, and goes out in the next one. */
const WAITING_BYTES = 1_000_000;

/** The file must not exist, and only this user can read it. After a failure nothing of it stays. */
export async function writeStreamToFile(
  body: AsyncIterable<Uint8Array>,
  path: string,
  signal: AbortSignal,
): Promise<void> {
  const file = await open(path, "wx", 0o600);
  try {
    const sink = file.createWriteStream({ highWaterMark: WAITING_BYTES }); // closes the file
    await pipeline(collectingBehind(body), sink, { signal });
  } catch (error) {
    await rm(path, { force: true });
    throw signal.aborted ? signal.reason : error; // which says more than "aborted"
  }
}

/** Left to itself, the engine lets some 80 MB of written pieces pile up before it frees them. */
async function* collectingBehind(body: AsyncIterable<Uint8Array>) {
  let uncollected = 0;
  for await (const piece of body) {
    yield piece;
    uncollected += piece.length;
    if (uncollected < BYTES_BETWEEN_COLLECTIONS) continue;
    uncollected = 0;
    (collector ??= takeCollector())({ type: "minor" });
  }
}

let collector: NodeJS.GCFunction | undefined;

/** The flag is on for one new context only, so that no other script gets the function. */
function takeCollector(): NodeJS.GCFunction {
  setFlagsFromString("--expose-gc");
  const taken = runInNewContext("gc") as NodeJS.GCFunction;
  setFlagsFromString("--no-expose-gc");
  return taken;
}
