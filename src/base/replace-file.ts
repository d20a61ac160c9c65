/**
 * Replaces small files atomically. Whenever the process ends, the file has either its old or its
 * new content: a temporary file beside it is written, flushed to disk, and renamed.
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

/**
 * Replaces the file with a copy of `source`, which can have any size. The folder must exist.
 * Readers never see a part of the copy, but it is not flushed to disk.
 */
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
 * For steps that must not be interrupted, and for the end of the process. Blocks the process until
 * the file is flushed to disk. Files that need not survive a power cut can do without `flush`.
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
      // Ignored, because the error above says more.
    }
    throw error;
  }
}

/** Replaces the file with one that `write` creates at the given temporary path. */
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

/** The permissions that Node.js gives a new file by default. */
const PLAIN_MODE = 0o666;

/** Different for each write, so that concurrent writes do not mix. */
const temporaryName = (file: string) => `${file}.${randomUUID()}.tmp`;
