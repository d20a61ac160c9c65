/** Turns an error of the updater into one short sentence for the page. */
import { errorMessage } from "../../base/error-cause.ts";

const MAX_LENGTH = 240;

/** Matches the updater's message for an HTTP error of the update server. */
const HTTP_FAILURE = /^(\d{3})\s"method:\s*[A-Z]+\surl:/;

export function normalizeUpdaterErrorMessage(error: unknown): string {
  const text = errorMessage(error);
  const status = HTTP_FAILURE.exec(text)?.[1];
  if (status !== undefined) return `Update server request failed (HTTP ${status}). Please retry.`;
  const line = text.split(/\r?\n/, 1)[0]!.trim();
  if (line === "") return "The update failed. Please retry."; // the page refuses an empty message
  return line.length > MAX_LENGTH ? `${line.slice(0, MAX_LENGTH - 1)}…` : line;
}
