/**
 * Ensures that only one process at a time is the application. The lock is that of a SQLite file:
 * the system frees it however the process ends, and no child process inherits it. A later launch
 * passes its arguments to the process that holds the lock, or replaces it if it is ending.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  watch,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

/** How long a second launch waits for the application to take its arguments, or to end. */
const HANDOVER_MS = 800;
/** How long a launch waits for an application that has said that it is ending. */
const ENDING_MS = 60_000;
const SQLITE_BUSY = 5;
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

/** Kept in a variable, because garbage collection would free the lock. */
let held: { readonly lock: DatabaseSync; readonly folder: string; isEnding: boolean } | undefined;

/**
 * Returns whether this process is the application now. If it is, `onLaunch` gets the arguments of
 * every later launch. A process that replaces another one waits `waitMs` for its end.
 */
export function claimSingleInstance(options: {
  readonly folder: string;
  readonly args: readonly string[];
  readonly waitMs: number;
  readonly onLaunch: (args: readonly string[]) => void;
}): boolean {
  const { folder, args, onLaunch } = options;
  // The arguments of older launches were meant for a process that ended without reading them.
  const oldestLaunch = Date.now() - HANDOVER_MS;
  const launches = launchesFolder(folder);
  // Private: arguments can contain a sign-in ticket.
  mkdirSync(launches, { recursive: true, mode: 0o700 });
  if (!takeLock(folder, options.waitMs) && handOver(folder, args)) return false;
  receiveLaunches(launches, oldestLaunch, onLaunch);
  return true;
}

/** Makes later launches wait for the end of this process, if this is the application. */
export function stopAcceptingLaunches(): void {
  if (held === undefined) return;
  held.isEnding = true;
  try {
    writeFileSync(endingFile(held.folder), "");
  } catch (error) {
    console.warn("Later launches cannot be told to wait:", error);
  }
}

/**
 * Returns the time at which another process became the application, or undefined if none has. That
 * process is not notified, and this one does not become the application.
 */
export function otherInstanceStartedAt(folder: string): number | undefined {
  const free = openLock(lockFile(folder), 0);
  free?.close();
  return free === undefined ? statSync(lockFile(folder)).mtimeMs : undefined;
}

/** The file's modification time is when the lock was taken. */
const lockFile = (folder: string) => join(folder, "instance.lock");
const endingFile = (folder: string) => join(folder, "instance.ending");
const launchesFolder = (folder: string) => join(folder, "launches");

function takeLock(folder: string, waitMs = 0): boolean {
  if (held !== undefined) return true;
  const lock = openLock(lockFile(folder), waitMs);
  if (lock === undefined) return false;
  held = { lock, folder, isEnding: false };
  utimesSync(lockFile(folder), new Date(), new Date());
  rmSync(endingFile(folder), { force: true });
  return true;
}

function openLock(file: string, waitMs: number, mayRepair = true): DatabaseSync | undefined {
  const database = new DatabaseSync(file, { timeout: waitMs });
  try {
    database.exec("PRAGMA locking_mode=EXCLUSIVE; BEGIN EXCLUSIVE");
    return database;
  } catch (error) {
    database.close();
    const { errcode } = error as { errcode?: number };
    if (errcode === SQLITE_BUSY) return undefined;
    if (!mayRepair || (errcode !== SQLITE_NOTADB && errcode !== SQLITE_CORRUPT)) throw error;
    console.warn("The application's lock file was damaged and has been emptied");
    truncateSync(file); // not replaced: two concurrent launches could each lock a file of their own
    return openLock(file, waitMs, false);
  }
}

/**
 * Passes the arguments to the application. Returns false if the application ended before it took
 * them, and this process holds the lock now.
 */
function handOver(folder: string, args: readonly string[]): boolean {
  const isHolderEnding = () => existsSync(endingFile(folder));
  if (!waitUntil(ENDING_MS, () => takeLock(folder) || !isHolderEnding())) {
    console.warn("The application is still ending, so this launch gives up");
    return true;
  }
  if (held !== undefined) return false;

  const file = join(launchesFolder(folder), `${process.pid}.json`);
  writeLaunch(file, args);
  const isTaken = () => !existsSync(file);
  const isSettled = waitUntil(HANDOVER_MS, () => isTaken() || isHolderEnding() || takeLock(folder));
  if (!isSettled || isTaken()) return true; // a busy application reads the file later
  rmSync(file, { force: true });
  return handOver(folder, args);
}

/** Fails with a message for the user, who would otherwise not know why a link was lost. */
function writeLaunch(file: string, args: readonly string[]): void {
  const part = `${file}.part`; // renamed when complete, so that nobody reads half a file
  try {
    writeFileSync(part, JSON.stringify({ launchedAt: Date.now(), args }), { mode: 0o600 });
    renameSync(part, file);
  } catch (cause) {
    rmSync(part, { force: true });
    const isFull = (cause as NodeJS.ErrnoException).code === "ENOSPC";
    const advice = isFull ? "The disk is full. Free some space" : "Close its window";
    const message = `The application is already running, but could not be told about this start. ${advice}, and try again.`;
    throw new Error(message, { cause });
  }
}

/** Blocks the event loop, on which nothing else runs yet. Returns false if the time is over. */
function waitUntil(limitMs: number, isDone: () => boolean): boolean {
  const end = Date.now() + limitMs;
  const pause = new Int32Array(new SharedArrayBuffer(4));
  while (!isDone()) {
    if (Date.now() >= end) return false;
    Atomics.wait(pause, 0, 0, 5);
  }
  return true;
}

function receiveLaunches(
  launches: string,
  oldestLaunch: number,
  onLaunch: (args: readonly string[]) => void,
): void {
  const receive = () => {
    if (!existsSync(launches)) return; // the user may delete the folder
    for (const name of readdirSync(launches).filter((entry) => entry.endsWith(".json"))) {
      if (held?.isEnding === true) return;
      const launch = takeLaunch(join(launches, name));
      if (launch !== undefined && launch.launchedAt >= oldestLaunch) onLaunch(launch.args);
    }
  };
  // The watcher or the timer also keeps this process running while it has no window.
  try {
    watch(launches, receive);
  } catch {
    setInterval(receive, HANDOVER_MS / 4); // the system allows no more file watchers
  }
  setImmediate(receive); // for launches that came before the watcher
}

/** Reads the file and deletes it, even if it is damaged. */
function takeLaunch(file: string): { launchedAt: number; args: string[] } | undefined {
  try {
    const { launchedAt, args } = JSON.parse(readFileSync(file, "utf8"));
    const areTexts = Array.isArray(args) && args.every((text) => typeof text === "string");
    if (typeof launchedAt === "number" && areTexts) return { launchedAt, args };
  } catch {
    // The parser's error is not logged, because it quotes the text.
  } finally {
    rmSync(file, { recursive: true, force: true });
  }
  console.warn("The file of a launch was damaged and has been deleted");
  return undefined;
}
