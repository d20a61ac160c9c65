/** Turns a requested plugin id into a single folder name, which all paths of the plugin contain. */
import { basename, normalize } from "node:path";
import { Effect } from "effect";
import { InvalidPluginIdError } from "./lifecycle/errors.ts";

/** If the id looks like a path, returns its last component. Throws if that is no folder name. */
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

/** Does the same as `sanitizePluginId`, as an effect. */
export function checkPluginId(requested: string): Effect.Effect<string, InvalidPluginIdError> {
  return Effect.try({
    try: () => sanitizePluginId(requested),
    catch: (error) => error as InvalidPluginIdError,
  });
}
