/**
 * Replaces small files whole. However the process ends, such a file holds its old or its new content:
 * the new one is written beside it, flushed to disk and renamed over it.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";

/** Creates the file's folder when it is missing. */
export async function replaceFile(
  file: string,
  data: string | Uint8Array,
  mode = PLAIN_MODE,
): Promise<void> {
  const written = temporaryName(file);
  await mkdir(dirname(file), { recursive: true });
  try {
    await writeFile(written, data, { mode, flag: "wx", flush: true });
    await rename(written, file);
  } catch (error) {
    await rm(written, { force: true }).catch(() => {});
    throw error;
  }
}

/** For steps that nothing may interrupt, and for the end of the process. */
export function replaceFileSync(file: string, data: string | Uint8Array, mode = PLAIN_MODE): void {
  const written = temporaryName(file);
  mkdirSync(dirname(file), { recursive: true });
  try {
    writeFileSync(written, data, { mode, flag: "wx", flush: true });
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

/** As files get that are written without a mode. */
const PLAIN_MODE = 0o666;

/** Of its own for each write, so that two at once do not mix. */
const temporaryName = (file: string) => `${file}.${randomUUID()}.tmp`;
