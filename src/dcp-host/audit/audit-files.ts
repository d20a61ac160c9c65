/**
 * Keeps the audit log's files: one or more for each day, 30 in total. Refuses symlinks below the
 * user data folder. Appending is synchronous, so concurrent entries neither mix nor race for a file
 * name.
 */
import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { Data, Effect } from "effect";
import { hasErrorCode } from "../../base/error-cause.ts";
import { isInsideDirectory } from "../../base/inside-directory.ts";
import { runPromise } from "../../base/run-promise.ts";
import { readPluginFile } from "../../dcp/workspace/plugin-files.ts";
import { dcpHostApplication } from "../application.ts";

export const DCP_AUDIT_ROTATE_BYTES = 5_242_880;
export const DCP_AUDIT_KEEP_FILES = 30;

export class DcpAuditPathBoundaryError extends Data.TaggedError("DcpAuditPathBoundaryError")<{
  readonly message: string;
  readonly trustedRoot: string;
  readonly candidatePath: string;
}> {}

/** `day` is a UTC date, YYYY-MM-DD. */
export function appendDcpAuditLines(day: string, lines: readonly string[]): void {
  const boundary = resolveDcpAuditBoundary();
  appendLines(boundary, chooseDcpAuditFile(boundary, day), lines);
  for (const name of listDcpAuditFiles(boundary).slice(0, -DCP_AUDIT_KEEP_FILES)) {
    rmSync(join(boundary.directory, name), { force: true });
  }
}

/**
 * Yields all lines, newest file first. Pauses between batches, so as not to block the event loop.
 * Skips unreadable files.
 */
export async function* readDcpAuditLines(): AsyncGenerator<string[]> {
  let boundary;
  try {
    boundary = resolveDcpAuditBoundary();
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return;
    throw error;
  }
  for (const name of listDcpAuditFiles(boundary).toReversed()) {
    const read = readPluginFile(boundary.trustedRoot, FOLDER, name);
    let rest = await runPromise(Effect.orElseSucceed(read, () => Buffer.alloc(0)));
    while (rest.length > 0) {
      const end = rest.indexOf("\n", BATCH_BYTES) + 1 || rest.length;
      yield rest.toString("utf8", 0, end).split("\n");
      rest = rest.subarray(end);
      await setImmediate();
    }
  }
}

const FOLDER = "dcp-audit-logs";
/** Small enough to parse a batch in a few milliseconds, without blocking the event loop. */
const BATCH_BYTES = 250_000;
const FILE_NAME = /^audit-\d{4}-\d{2}-\d{2}(?:-(\d{3}))?\.ndjson$/;
/** The number of a day's last file, which takes all further entries, whatever its size. */
const LAST_SEQUENCE = 999;

interface Boundary {
  readonly trustedRoot: string;
  readonly directory: string;
}

function unsafe({ trustedRoot }: Boundary, reason: string, candidatePath: string) {
  const message = `Unsafe DCP audit path (${reason}): ${candidatePath}`;
  return new DcpAuditPathBoundaryError({ message, trustedRoot, candidatePath });
}

function resolveDcpAuditBoundary(): Boundary {
  const trustedRoot = realpathSync(dcpHostApplication().desktop.app.folders.userData);
  const boundary = { trustedRoot, directory: join(trustedRoot, FOLDER) };
  if (!lstatSync(boundary.directory, { throwIfNoEntry: false })) {
    mkdirSync(boundary.directory, { mode: 0o700 });
  }
  return boundary;
}

function validateDcpAuditDirectory(boundary: Boundary): void {
  const { trustedRoot, directory } = boundary;
  if (!lstatSync(directory).isDirectory()) {
    throw unsafe(boundary, "audit log directory must be a real directory", directory);
  }
  if (!isInsideDirectory(realpathSync(directory), trustedRoot)) {
    throw unsafe(boundary, "audit log directory is outside the trusted root", directory);
  }
}

function listDcpAuditFiles(boundary: Boundary): string[] {
  validateDcpAuditDirectory(boundary);
  const names = [];
  for (const entry of readdirSync(boundary.directory, { withFileTypes: true })) {
    const path = join(boundary.directory, entry.name);
    if (entry.isSymbolicLink())
      throw unsafe(boundary, "symbolic link entries are not allowed", path);
    if (!FILE_NAME.test(entry.name)) continue;
    if (!entry.isFile()) throw unsafe(boundary, "audit log entry must be a real file", path);
    names.push(entry.name);
  }
  return names.sort();
}

function chooseDcpAuditFile(boundary: Boundary, day: string): string {
  const sequences = listDcpAuditFiles(boundary)
    .filter((name) => name.startsWith(`audit-${day}`))
    .map((name) => Number(FILE_NAME.exec(name)?.[1] ?? -1));
  const pathOf = (sequence: number) => {
    const suffix = sequence < 0 ? "" : `-${String(sequence).padStart(3, "0")}`;
    return join(boundary.directory, `audit-${day}${suffix}.ndjson`);
  };
  if (sequences.length === 0) return pathOf(0);
  const current = Math.max(...sequences);
  const isFull = lstatSync(pathOf(current)).size >= DCP_AUDIT_ROTATE_BYTES;
  return pathOf(isFull ? Math.min(current + 1, LAST_SEQUENCE) : current);
}

function appendLines(boundary: Boundary, path: string, lines: readonly string[]): void {
  validateDcpAuditDirectory(boundary);
  if (!isInsideDirectory(path, boundary.directory)) {
    throw unsafe(boundary, "audit log file is outside the audit directory", path);
  }
  const { O_APPEND, O_CREAT, O_NOFOLLOW, O_RDWR } = constants;
  const file = openSync(path, O_RDWR | O_APPEND | O_CREAT | O_NOFOLLOW, 0o600);
  try {
    const opened = fstatSync(file);
    const isInside =
      lstatSync(path).isFile() && isInsideDirectory(realpathSync(path), boundary.directory);
    if (!opened.isFile() || !isInside) {
      throw unsafe(boundary, "opened audit log file failed boundary validation", path);
    }
    fchmodSync(file, 0o600);
    writeFileSync(file, `${endsInsideLine(file, opened.size) ? "\n" : ""}${lines.join("\n")}\n`);
  } finally {
    closeSync(file);
  }
}

/** A full disk can leave half a line at the end. The next entry must not be appended to it. */
function endsInsideLine(file: number, size: number): boolean {
  const last = Buffer.alloc(1);
  return size > 0 && readSync(file, last, 0, 1, size - 1) === 1 && last.toString() !== "\n";
}
