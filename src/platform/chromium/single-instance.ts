/**
 * Lets one process at a time be the application. The lock is that of a SQLite file: the system frees
 * it when the process ends, in whatever way, and no child process inherits it. A process that comes
 * too late hands its arguments to the holder.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  watch,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

/** So long a second launch waits for the holder to take its arguments, or to end. */
const HANDOVER_MS = 800;
const SQLITE_BUSY = 5;

/** Kept here because a collected lock is free again. */
let lock: DatabaseSync | undefined;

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
  const launches = join(folder, "launches");
  mkdirSync(launches, { recursive: true, mode: 0o700 }); // a launch can carry a sign-in ticket
  const takeLock = (waitMs: number) => {
    lock ??= openLock(join(folder, "instance.lock"), waitMs);
    return lock !== undefined;
  };
  if (takeLock(options.waitMs) || !handOver(launches, args, () => takeLock(0))) {
    receiveLaunches(launches, oldestLaunch, onLaunch);
    return true;
  }
  return false;
}

/** Answers whether another process is the application, without telling it or becoming it. */
export function isRunningElsewhere(folder: string): boolean {
  const free = openLock(join(folder, "instance.lock"), 0);
  free?.close();
  return free === undefined;
}

function openLock(file: string, waitMs: number): DatabaseSync | undefined {
  const database = new DatabaseSync(file, { timeout: waitMs });
  try {
    database.exec("PRAGMA locking_mode=EXCLUSIVE; BEGIN EXCLUSIVE");
    return database;
  } catch (error) {
    database.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return undefined;
    throw error;
  }
}

/** Answers false when the holder ended before it took the arguments, so this process is the next one. */
function handOver(launches: string, args: readonly string[], takeLock: () => boolean): boolean {
  const file = join(launches, `${process.pid}.json`);
  writeFileSync(`${file}.part`, JSON.stringify({ launchedAt: Date.now(), args }), { mode: 0o600 });
  renameSync(`${file}.part`, file); // the holder never sees half a file
  const end = Date.now() + HANDOVER_MS;
  const pause = new Int32Array(new SharedArrayBuffer(4));
  while (readdirSync(launches).includes(`${process.pid}.json`) && Date.now() < end) {
    if (takeLock()) {
      rmSync(file, { force: true });
      return false;
    }
    Atomics.wait(pause, 0, 0, 5);
  }
  return true; // a busy holder finds the file later
}

function receiveLaunches(
  launches: string,
  oldestLaunch: number,
  onLaunch: (args: readonly string[]) => void,
): void {
  const receive = () => {
    if (!existsSync(launches)) return; // the user may delete the folder
    for (const name of readdirSync(launches).filter((entry) => entry.endsWith(".json"))) {
      const file = join(launches, name);
      const text = readFileSync(file, "utf8");
      rmSync(file);
      const launch = JSON.parse(text) as { launchedAt: number; args: string[] };
      if (launch.launchedAt >= oldestLaunch) onLaunch(launch.args);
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
