/**
 * Logs errors whose text can contain a user's data, such as rows, files and their names, but keeps
 * that text out of crash reports: they never contain objects that were logged with `console.info`.
 */
import { summarizeErrorForLog } from "./log-redaction.ts";

/**
 * Writes everything to the log. Crash reports get only `line` and the kind of error, not `details`.
 */
export function logPrivateFailure(
  level: "warn" | "error",
  line: string,
  error: unknown,
  details: Readonly<Record<string, unknown>> = {},
): void {
  console[level](line, summarizeErrorForLog(error));
  console.info(line, { ...details, error });
}
