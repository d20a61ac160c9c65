/**
 * `main.log`: whatever the main process writes to its console, for people who look for what went wrong.
 * Each line is written at once, since the process can end right after it and a second launch writes to
 * the same file. Addresses lose their parameters, which can be tickets and signatures.
 */
import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { format } from "node:util";
import { cutUrlParameters } from "../../base/log-redaction.ts";

/** At this size the file makes room for a new one; the one before it is kept as `main.old.log`. */
const MAX_FILE_BYTES = 10 * 1024 * 1024;
const LEVELS = ["debug", "log", "info", "warn", "error"] as const;

export interface FileLog {
  /** Never fails. */
  readonly write: (level: (typeof LEVELS)[number], ...values: readonly unknown[]) => void;
}

/** From now on every line of the console also stands in the file. */
export function copyConsoleToFile(file: string): FileLog {
  const terminal = { ...console };
  let bytes = Number.POSITIVE_INFINITY; // unknown before the first line
  let isFailing = false;

  const log: FileLog = {
    write(level, ...values) {
      const line = `${new Date().toISOString()} [${level === "log" ? "info" : level}] ${cutUrlParameters(format(...values))}\n`;
      try {
        if (bytes > MAX_FILE_BYTES) bytes = makeRoom(file);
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

/** Gives the size of the file that is to be written. Another process may have made room already. */
export function makeRoom(file: string): number {
  mkdirSync(dirname(file), { recursive: true });
  const bytes = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (bytes <= MAX_FILE_BYTES) return bytes;
  renameSync(file, file.replace(/(\.log)?$/, ".old.log"));
  return 0;
}
