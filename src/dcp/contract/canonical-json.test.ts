import { execFileSync } from "node:child_process";
import { describe, expect, it } from "vitest";
import { canonicalJson, canonicalPreviewJson } from "./canonical-json.ts";

describe("canonical JSON", () => {
  it.each([
    [{ b: 1, a: [true, null] }, '{"a":[true,null],"b":1}'],
    [
      { Zeta: 1, aB: 2, ab: 3, alpha: 4, _x: 5, 2: 6 },
      '{"_x":5,"2":6,"ab":3,"aB":2,"alpha":4,"Zeta":1}',
    ],
    [[1, undefined, 2], "[1,,2]"],
    [{ a: undefined, b: 'a "quoted" text' }, '{"a":undefined,"b":"a \\"quoted\\" text"}'],
  ])("writes %j in its canonical form", (value, text) => {
    expect(canonicalJson(value)).toBe(text);
  });

  it("writes missing values as null in the text for preview tokens", () => {
    expect(canonicalPreviewJson({ b: undefined, a: [undefined, 1] })).toBe(
      '{"a":[null,1],"b":null}',
    );
  });

  it("does not depend on the order of members, even if the collator treats two names as equal", () => {
    const names = ["a", "a\u200b", "\u00e9", "e\u0301"];
    const inOrder = (sorted: string[]) => Object.fromEntries(sorted.map((name) => [name, 1]));
    expect(canonicalJson(inOrder(names))).toBe(canonicalJson(inOrder(names.toReversed())));
  });

  it("does not depend on the machine's language", () => {
    const program = `
      import { canonicalJson } from ${JSON.stringify(new URL("canonical-json.ts", import.meta.url).href)};
      console.log(["z", "ö"].toSorted((a, b) => a.localeCompare(b)).join(""));
      console.log(canonicalJson({ z: 1, ö: 2 }));`;
    const inSwedish = execFileSync(process.execPath, ["--input-type=module", "-e", program], {
      env: { LC_ALL: "sv_SE.UTF-8" },
      encoding: "utf8",
    });
    expect(inSwedish).toBe('zö\n{"ö":2,"z":1}\n');
  });
});
