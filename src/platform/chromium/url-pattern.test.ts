import { expect, it } from "vitest";
import { matchesPattern } from "./url-pattern.ts";

it.each([
  {
    pattern: "https://*.kelto.example/*",
    yes: ["https://kelto.example/a", "https://a.b.kelto.example"],
  },
  { pattern: "https://kelto.example/*", no: ["https://a.kelto.example/", "http://kelto.example/"] },
  {
    pattern: "https://*.kelto.example/*",
    no: ["https://evilkelto.example/", "https://x/a.kelto.example/"],
  },
  { pattern: "http://localhost/*", yes: ["http://localhost/"], no: ["http://localhost:5173/"] },
  { pattern: "http://localhost:*/*", yes: ["http://localhost/", "http://localhost:5173/x"] },
])("$pattern matches $yes, not $no", ({ pattern, yes = [], no = [] }) => {
  expect(yes.filter((url) => matchesPattern(url, [pattern]))).toEqual(yes);
  expect(no.filter((url) => matchesPattern(url, [pattern]))).toEqual([]);
});
