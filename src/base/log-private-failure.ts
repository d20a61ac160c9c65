/**
 * For failures whose words can quote what belongs to people: their rows, their files, and the names of these.
 * Crash reports take every line of the console but those of `info`. A later crash tells of these too, but never
 * of the records in them.
 */
import { summarizeErrorForLog } from "./log-redaction.ts";

/** The log gets all of it, crash reports get the line and the kind of error. `details` stay here as well. */
export function logPrivateFailure(
  level: "warn" | "error",
  line: string,
  error: unknown,
  details: Readonly<Record<string, unknown>> = {},
): void {
  console[level](line, summarizeErrorForLog(error));
  console.info(line, { ...details, error });
}
