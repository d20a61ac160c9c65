import { describe, expect, it } from "vitest";
import { sha256Hex, stableJsonStringify } from "./hashing.ts";

describe("stableJsonStringify", () => {
  it("sorts keys by code unit at every depth, and keeps the order of lists", () => {
    const value = JSON.parse(
      '{"b":[{"z":1,"a":2},3],"10":0,"9":0,"B":null,"é":"\\n","__proto__":{"y":1,"x":2}}',
    );
    expect(stableJsonStringify(value)).toBe(
      '{"10":0,"9":0,"B":null,"__proto__":{"x":2,"y":1},"b":[{"a":2,"z":1},3],"é":"\\n"}',
    );
  });

  it("treats absent and non-JSON values as standard JSON does", () => {
    const value = { at: new Date(0), gone: undefined, list: [undefined, Number.NaN, () => 1] };
    expect(stableJsonStringify(value)).toBe(JSON.stringify(value));
    expect(stableJsonStringify(undefined)).toBeUndefined();
  });
});

it.each([
  ["", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"],
  ["é", "4a99557e4033c3539de2eb65472017cad5f9557f7a0625a09f1c3f6e2ba69c4c"],
])("sha256Hex hashes the UTF-8 bytes of %j", (text, digest) => {
  expect(sha256Hex(text)).toBe(digest);
});
