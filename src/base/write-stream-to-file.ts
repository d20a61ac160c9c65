/** Writes a stream, such as a download, to a file without holding it in memory. */
import { type FileHandle, open, rm } from "node:fs/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/**
 * For writes of twice this size, Linux uses huge pages, which was 20 times slower in a virtual
 * machine.
 */
const BLOCK_BYTES = 1024 * 1024;

/**
 * The file must not exist yet, and only this user can read it. After an error it is removed.
 * `signal` must be the signal that aborts `body`.
 */
export async function writeStreamToFile(
  body: AsyncIterable<Uint8Array>,
  path: string,
  signal: AbortSignal,
): Promise<void> {
  await using file = await open(path, "wx", 0o600);
  try {
    await copyInBlocks(body, file);
  } catch (error) {
    await rm(path, { force: true });
    throw signal.aborted ? signal.reason : error; // this reason says more than "aborted"
  }
}

/** Fills one block while the other one is written, so that `body` never waits for the disk. */
async function copyInBlocks(body: AsyncIterable<Uint8Array>, file: FileHandle): Promise<void> {
  let [block, other] = [Buffer.allocUnsafe(BLOCK_BYTES), Buffer.allocUnsafe(BLOCK_BYTES)];
  let filled = 0;
  let writing = Promise.resolve();
  for await (let piece of body) {
    while (filled + piece.length > BLOCK_BYTES) {
      block.set(piece.subarray(0, BLOCK_BYTES - filled), filled);
      piece = piece.subarray(BLOCK_BYTES - filled);
      await writing;
      writing = writeWhole(file, block);
      writing.catch(() => {}); // a later `await` throws the error
      [block, other, filled] = [other, block, 0];
      // Collect garbage now. Otherwise the engine lets some 80 MB of used pieces pile up.
      (collector ??= takeCollector())({ type: "minor" });
    }
    block.set(piece, filled);
    filled += piece.length;
  }
  await writing;
  await writeWhole(file, block.subarray(0, filled));
}

async function writeWhole(file: FileHandle, bytes: Uint8Array): Promise<void> {
  for (let at = 0; at < bytes.length;) at += (await file.write(bytes, at)).bytesWritten;
}

let collector: NodeJS.GCFunction | undefined;

/**
 * Returns the engine's garbage collector. Only script contexts that are created with the flag
 * `--expose-gc` have this function, so the flag is set for a single new context.
 */
function takeCollector(): NodeJS.GCFunction {
  setFlagsFromString("--expose-gc");
  const taken = runInNewContext("gc") as NodeJS.GCFunction;
  setFlagsFromString("--no-expose-gc");
  return taken;
}
