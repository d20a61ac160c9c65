import { recordOrEmpty } from "../base/untyped-values.ts";

/**
 * Returns an error's class for the audit log. Only known tags count, since a plugin can throw any.
 */
export function errorClassOf(failure: unknown, knownTags: readonly string[]): string {
  return knownTags.find((tag) => tag === recordOrEmpty(failure)["_tag"]) ?? "UnknownError";
}
