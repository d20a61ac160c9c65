import { plainText } from "../../../base/error-cause.ts";
import { isObjectRecord } from "../../../base/untyped-values.ts";

const MAX_ERRORS = 5;

/** Writes an error and its causes in one line: "TypeError: fetch failed <- Error [EPIPE]: …". */
export function formatErrorCauseChain(error: unknown): string {
  const parts: string[] = [];
  const met = new Set<unknown>();
  let link = error;
  while (link !== undefined && link !== null && parts.length < MAX_ERRORS) {
    if (!isObjectRecord(link) || met.has(link)) {
      parts.push(met.has(link) ? "[cycle]" : plainText(link));
      break;
    }
    met.add(link);
    const { name, code, message, cause } = link;
    parts.push(
      (typeof name === "string" ? name : "Error") +
        (typeof code === "string" ? ` [${code}]` : "") +
        (typeof message === "string" ? `: ${message}` : ""),
    );
    link = cause;
  }
  return parts.join(" <- ");
}
