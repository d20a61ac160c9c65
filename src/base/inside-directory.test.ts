import { expect, it } from "vitest";
import { isInsideOrSameDirectory } from "./inside-directory.ts";

it.each([
  { path: "/plugin", inside: true },
  { path: "/plugin/..notes", inside: true },
  { path: "/plugin/a/../b", inside: true },
  { path: "/plugin-two", inside: false },
  { path: "/plugin/..", inside: false },
  { path: "/", inside: false },
])("$path lies inside /plugin: $inside", ({ path, inside }) => {
  expect(isInsideOrSameDirectory(path, "/plugin")).toBe(inside);
});
