import { recordOrEmpty } from "../base/untyped-values.ts";

/** What the audit log calls a failure: its tag when that is a known one, since a plugin can throw any. */
export function errorClassOf(failure: unknown, knownTags: readonly string[]): string {
  return knownTags.find((tag) => tag === recordOrEmpty(failure)["_tag"]) ?? "UnknownError";
}
