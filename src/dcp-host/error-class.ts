import { recordOrEmpty } from "../base/untyped-values.ts";

/**
 * Returns an error's `_tag` for the audit log. Plugins can throw errors with any tag, so an unknown
 * tag becomes "UnknownError".
 */
export function errorClassOf(failure: unknown, knownTags: readonly string[]): string {
  return knownTags.find((tag) => tag === recordOrEmpty(failure)["_tag"]) ?? "UnknownError";
}
