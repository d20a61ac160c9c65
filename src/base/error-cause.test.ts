import { expect, it } from "vitest";
import { errorMessageWithCause } from "./error-cause.ts";

const refused = Object.assign(new Error("connect refused"), { code: "ECONNREFUSED" });
const numbered = Object.assign(new Error("connect refused"), { code: 111 });

it.each([
  [new Error("fetch failed", { cause: refused }), "fetch failed (ECONNREFUSED: connect refused)"],
  [new Error("fetch failed", { cause: numbered }), "fetch failed (connect refused)"],
  [new Error("fetch failed", { cause: "no route" }), "fetch failed (no route)"],
  [
    new Error("got ECONNREFUSED: connect refused", { cause: refused }),
    "got ECONNREFUSED: connect refused",
  ],
  [new Error("no route here", { cause: "no route" }), "no route here"],
  [new Error("fetch failed", { cause: new Error(" ") }), "fetch failed"],
  [new Error("fetch failed", { cause: { message: "unseen" } }), "fetch failed"],
  ["just text", "just text"],
  [undefined, "undefined"],
  [Object.create(null), "object"],
])("turns %o into the text: %s", (error, text) => {
  expect(errorMessageWithCause(error)).toBe(text);
});
