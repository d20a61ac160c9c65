/** The rule that makes a requested plugin id a single folder name. Every path of a plugin is built from it. */
import { basename, normalize } from "node:path";
import { Effect } from "effect";
import { InvalidPluginIdError } from "./lifecycle/errors.ts";

/** Keeps the last component of what looks like a path; throws when nothing usable is left. */
export function sanitizePluginId(requested: string): string {
  const name = basename(normalize(requested).replace(/^(?:\.\.(?:[/\\]|$))+/, ""));
  if (["", ".", ".."].includes(name) || /[/\\\0]/.test(name)) {
    throw new InvalidPluginIdError({
      message: `Invalid pluginId: "${requested}". Plugin IDs must not contain path separators or parent directory references.`,
      pluginId: requested,
    });
  }
  return name;
}

/** The same rule as a step of an operation. */
export function checkPluginId(requested: string): Effect.Effect<string, InvalidPluginIdError> {
  return Effect.try({
    try: () => sanitizePluginId(requested),
    catch: (error) => error as InvalidPluginIdError,
  });
}
