/*
 * Sends values through a packer and its unpacker and expects them back unchanged, or an error
 * where a value has no packed form or a message names a place it lacks. One packer pair serves all
 * tests, since it keeps no state between calls.
 */
import { describe, expect, it } from "vitest";
import { makeValuePacker } from "./page-values.ts";

const { pack, unpack } = makeValuePacker();

describe("a value between page and main process", () => {
  it("arrives as it was sent", () => {
    // JSON.parse makes `__proto__` an own key, where an object literal would set the prototype.
    const values = [
      { rows: [{ id: 1, name: null }, { id: 2 }], absent: undefined },
      undefined,
      [undefined, null],
      new Uint8Array([0, 255]),
      { nested: [new Uint8Array([1, 2, 3]).buffer] },
      [NaN, -Infinity, 12n, new Date(5)],
      JSON.parse('{"__proto__": {"x": null}, "constructor": 1}'),
    ];
    expect(unpack(pack(values))).toStrictEqual(values);
  });

  it.each([() => 1, Symbol("s"), new Map(), Promise.resolve()])("cannot contain %s", (value) => {
    expect(() => pack([{ value }])).toThrow("cannot be sent");
  });

  it("cannot change anything outside its message, even with a forged path", () => {
    for (const path of [
      ["__proto__", "polluted"],
      [0, "__proto__", "polluted"],
      ["length", "x"],
    ]) {
      // For the path [0, "__proto__", "polluted"], unpacking enters the object at index 0 and
      // stops at `__proto__`, which is not its own member.
      const text = JSON.stringify([[{}], [[path, "number", "1"]]]);
      expect(() => unpack({ text, bytes: [] })).toThrow("a place that it does not have");
    }
    expect({}).not.toHaveProperty("polluted");
  });
});
