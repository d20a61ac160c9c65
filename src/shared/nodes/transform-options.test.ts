/*
 * Decodes raw steps through the union of step schemas and checks what comes out: defaults filled
 * in, unknown options dropped, and errors that name the offending field.
 */
import { Schema } from "effect";
import { expect, it } from "vitest";
import { TransformOptionsSchema } from "./transform-options.ts";

const read = Schema.decodeUnknownSync(TransformOptionsSchema);

it.each([
  ["histogram", { valueColumn: "v" }, { bins: 10, binColumn: "bin", countColumn: "count" }],
  ["trailingAverage", { valueColumn: "v", extra: 1 }, { periods: 7 }],
])("a %s step gets its defaults", (type, options, defaults) => {
  // The second row passes extra: 1, which must be gone from the result.
  expect(read({ name: "s", type, options })).toEqual({
    name: "s",
    type,
    options: { valueColumn: "v", ...defaults },
  });
});

it("drops options that a step does not have, and refuses a step without a required option", () => {
  const identity = { name: "s", type: "identity" };
  expect(read({ ...identity, options: { extra: 1 } })).toEqual({ ...identity, options: {} });
  // Without an options key the result has none either; no empty object is added.
  expect(read(identity)).toEqual(identity);
  expect(() => read({ name: "s", type: "trailingAverage", options: {} })).toThrow("valueColumn");
  expect(() => read({ name: "s", type: "unknown" })).toThrow("type");
});
