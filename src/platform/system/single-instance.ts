/**
 * Lets one process at a time be the application. The lock is that of a SQLite file: the system frees
 * it when the process ends, in whatever way, and no child process inherits it. A process that comes
 * too late hands its arguments to the holder, or takes the place of one that is ending.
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

/** So long a second launch waits for the holder to take its arguments, or to end. */
const HANDOVER_MS = 800;
/** So long it waits for a holder that has said that it is ending. */
const ENDING_MS = 60_000;
const SQLITE_BUSY = 5;
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

/** Kept here because a collected lock is free again. */
let held: { readonly lock: DatabaseSync; readonly folder: string; isEnding: boolean } | undefined;

/**
 * Answers whether this process is the application now; then `onLaunch` gets the arguments of every
 * later launch. `waitMs` is for a process that was started to replace the holder.
 */
export function claimSingleInstance(options: {
  readonly folder: string;
  readonly args: readonly string[];
  readonly waitMs: number;
  readonly onLaunch: (args: readonly string[]) => void;
}): boolean {
  const { folder, args, onLaunch } = options;
  // Older files were meant for a process that has ended without reading them.
  const oldestLaunch = Date.now() - HANDOVER_MS;
  const launches = launchesFolder(folder);
  mkdirSync(launches, { recursive: true, mode: 0o700 }); // a launch can carry a sign-in ticket
  if (!takeLock(folder, options.waitMs) && handOver(folder, args)) return false;
  receiveLaunches(launches, oldestLaunch, onLaunch);
  return true;
}

/** Later launches wait for the end of this process. Does nothing unless it is the holder. */
export function stopAcceptingLaunches(): void {
  if (held === undefined) return;
  held.isEnding = true;
  try {
    writeFileSync(endingFile(held.folder), "");
  } catch (error) {
    console.warn("Later launches cannot be told to wait:", error);
  }
}

/** When another process became the application. Asking neither tells it nor makes this one the holder. */
export function runningElsewhereSince(folder: string): number | undefined {
  const free = openLock(lockFile(folder), 0);
  free?.close();
  return free === undefined ? statSync(lockFile(folder)).mtimeMs : undefined;
}

/** Its time of change is when the holder took it. */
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
    truncateSync(file); // with a new file, two launches at once could each lock their own
    return openLock(file, waitMs, false);
  }
}

/** Answers false when the holder ended before it took the arguments, so this process is the next one. */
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
  if (!isSettled || isTaken()) return true; // a busy holder finds the file later
  rmSync(file, { force: true });
  return handOver(folder, args);
}

/** Fails with words for the person, whose link would be lost without any. */
function writeLaunch(file: string, args: readonly string[]): void {
  const part = `${file}.part`; // the holder never sees half a file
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

/** Blocks the process, which has nothing else to do yet. Answers false when the time is over. */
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
  // Watch or timer also keep this process running while it has no window.
  try {
    watch(launches, receive);
  } catch {
    setInterval(receive, HANDOVER_MS / 4); // the system has no watches left
  }
  setImmediate(receive); // what came before the watch
}

/** Deletes the file, whatever it holds. */
function takeLaunch(file: string): { launchedAt: number; args: string[] } | undefined {
  try {
    const { launchedAt, args } = JSON.parse(readFileSync(file, "utf8"));
    const areTexts = Array.isArray(args) && args.every((text) => typeof text === "string");
    if (typeof launchedAt === "number" && areTexts) return { launchedAt, args };
  } catch {
    // Not for the log: the parser's error quotes the text.
  } finally {
    rmSync(file, { recursive: true, force: true });
  }
  console.warn("The file of a launch was damaged and has been deleted");
  return undefined;
}
