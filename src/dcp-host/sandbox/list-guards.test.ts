import { runInNewContext } from "node:vm";
import { describe, expect, it } from "vitest";
import { guardLists } from "./list-guards.ts";

describe("the list guards, with a limit of 60 items", () => {
  it.each([
    { code: `"x".repeat(n).split("")`, most: 60 },
    { code: `"x--".repeat(n).split("--")`, most: 60 },
    { code: `"x".repeat(99).split("", n)`, most: 60 },
    { code: `"xy".repeat(n).match(Object.assign(/x/g, { lastIndex: 9 }))`, most: 60 },
    // Each match that is replaced counts as six items, and each "$" in the new text as six more.
    { code: `"x y".repeat(n).replace(/ /g, () => "_")`, most: 10 },
    { code: `"x y".repeat(n).replaceAll(/(x)/g, "<$1>")`, most: 5 },
    { code: `JSON.parse("[" + "0,".repeat(n) + "0]", (key, value) => value || key)`, most: 60 },
    { code: `"😀".repeat(n).replace(/(?:)/gu, "_")`, most: 4 }, // an emoji counts twice
    // The plugin passes objects in place of texts, and replaces a built-in function.
    { code: `/x/g[Symbol.match]({ toString: () => "x".repeat(n) })`, most: 60 },
    { code: `"".split.call(["x".repeat(n)], [])`, most: 60 },
    { code: `("".__proto__.indexOf = () => -1, ",".repeat(n).split(","))`, most: 60 },
  ])(
    "runs $code as usual up to n = $most, and throws an error for a larger n",
    ({ code, most }) => {
      const run = (n: number, before = `(${guardLists.toString()})(60)`) =>
        runInNewContext(`"use strict"; ${before}; JSON.stringify(${code})`, { n });
      expect(run(most)).toBe(run(most, ""));
      expect(() => run(most + 1)).toThrow("too many parts");
    },
  );
});
