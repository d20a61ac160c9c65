/**
 * Replaces small files whole. However the process ends, such a file holds its old or its new content:
 * the new one is written beside it, flushed to disk and renamed over it.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { chmod, copyFile, mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";

/** Creates the file's folder when it is missing. */
export async function replaceFile(
  file: string,
  data: string | Uint8Array,
  mode = PLAIN_MODE,
): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await replaceBy(file, (written) => writeFile(written, data, { mode, flag: "wx", flush: true }));
}

/** For a file of any size, in a folder that exists. No reader sees a part of it, but it is not flushed. */
export async function replaceFileWithCopy(
  file: string,
  source: string,
  mode?: number,
): Promise<void> {
  await replaceBy(file, async (written) => {
    await copyFile(source, written);
    if (mode !== undefined) await chmod(written, mode);
  });
}

/**
 * For steps that nothing may interrupt, and for the end of the process. The process stands still while
 * the disk flushes, which a file that nobody reads after a power cut can do without.
 */
export function replaceFileSync(
  file: string,
  data: string | Uint8Array,
  mode = PLAIN_MODE,
  { flush = true } = {},
): void {
  const written = temporaryName(file);
  mkdirSync(dirname(file), { recursive: true });
  try {
    writeFileSync(written, data, { mode, flag: "wx", flush });
    renameSync(written, file);
  } catch (error) {
    try {
      rmSync(written, { force: true });
    } catch {
      // The first failure says more.
    }
    throw error;
  }
}

/** For a way of writing of one's own. */
export async function replaceBy(
  file: string,
  write: (written: string) => Promise<void>,
): Promise<void> {
  const written = temporaryName(file);
  try {
    await write(written);
    await rename(written, file);
  } catch (error) {
    await rm(written, { force: true }).catch(() => {});
    throw error;
  }
}

/** As files get that are written without a mode. */
const PLAIN_MODE = 0o666;

/** Of its own for each write, so that two at once do not mix. */
const temporaryName = (file: string) => `${file}.${randomUUID()}.tmp`;
