/**
 * Copies everything that the main process writes to its console into `main.log`. Each line is
 * written synchronously, because the process can end right after it, and because a second launch
 * writes to the same file. URL parameters are removed, since they can be tickets and signatures.
 */
import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { format } from "node:util";
import { cutUrlParameters } from "../../base/log-redaction.ts";

/** A log file above this size is renamed to `main.old.log`, and a new one begins. */
const MAX_FILE_BYTES = 10 * 1024 * 1024;
const LEVELS = ["debug", "log", "info", "warn", "error"] as const;

export interface FileLog {
  /** Never throws. */
  readonly write: (level: (typeof LEVELS)[number], ...values: readonly unknown[]) => void;
}

/** From this call on, every line of the console is also written to the file. */
export function copyConsoleToFile(file: string): FileLog {
  const terminal = { ...console };
  let bytes = Number.POSITIVE_INFINITY; // so that the first line looks up the file's size
  let isFailing = false;

  const log: FileLog = {
    write(level, ...values) {
      const line = `${new Date().toISOString()} [${level === "log" ? "info" : level}] ${cutUrlParameters(format(...values))}\n`;
      try {
        if (bytes > MAX_FILE_BYTES) bytes = rotateIfTooLarge(file);
        appendFileSync(file, line, { mode: 0o600 });
        bytes += Buffer.byteLength(line);
        isFailing = false;
      } catch (error) {
        if (!isFailing) terminal.error("[main] The log file cannot be written:", error);
        isFailing = true;
      }
    },
  };
  for (const level of LEVELS) {
    console[level] = (...values: unknown[]) => {
      terminal[level](...values);
      log.write(level, ...values);
    };
  }
  return log;
}

/**
 * Renames the log file if it is still too large: another process may have renamed it already.
 * Returns the size of the log file that is written from now on.
 */
export function rotateIfTooLarge(file: string): number {
  mkdirSync(dirname(file), { recursive: true });
  const bytes = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (bytes <= MAX_FILE_BYTES) return bytes;
  renameSync(file, file.replace(/(\.log)?$/, ".old.log"));
  return 0;
}
