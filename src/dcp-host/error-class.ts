import { recordOrEmpty } from "../base/untyped-values.ts";

/**
 * Returns an error's class for the audit log. Plugins can throw any tag, so only known ones count.
 */
export function errorClassOf(failure: unknown, knownTags: readonly string[]): string {
  return knownTags.find((tag) => tag === recordOrEmpty(failure)["_tag"]) ?? "UnknownError";
}
