import { expect, it } from "vitest";
import { sanitizePluginId } from "./plugin-id.ts";

it.each([
  ["tickets", "tickets"],
  ["../tickets", "tickets"],
  ["..\\tickets", "tickets"],
  ["a/./b//../tickets/", "tickets"],
  ["/etc/passwd", "passwd"],
  ["..tickets", "..tickets"],
])('turns the requested id "%s" into "%s"', (requested, id) => {
  expect(sanitizePluginId(requested)).toBe(id);
});

it.each(["", ".", "..", "../..", "/", "a/..", "a\\b", "a\0b"])(
  'refuses "%s" as a plugin id',
  (requested) => {
    expect(() => sanitizePluginId(requested)).toThrow(
      `Invalid pluginId: "${requested}". Plugin IDs must not contain path separators or parent directory references.`,
    );
  },
);
