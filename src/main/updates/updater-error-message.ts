/** Turns what failed in the updater into one short sentence for the window. */
import { errorMessage } from "../../base/error-cause.ts";

const MAX_LENGTH = 240;

/** So the updater words an answer of the update server other than success. */
const HTTP_FAILURE = /^(\d{3})\s"method:\s*[A-Z]+\surl:/;

export function normalizeUpdaterErrorMessage(error: unknown): string {
  const text = errorMessage(error);
  const status = HTTP_FAILURE.exec(text)?.[1];
  if (status !== undefined) return `Update server request failed (HTTP ${status}). Please retry.`;
  const line = text.split(/\r?\n/, 1)[0]!.trim();
  if (line === "") return "The update failed. Please retry."; // the window refuses an empty message
  return line.length > MAX_LENGTH ? `${line.slice(0, MAX_LENGTH - 1)}…` : line;
}
