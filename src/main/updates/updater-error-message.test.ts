import { expect, it } from "vitest";
import { normalizeUpdaterErrorMessage } from "./updater-error-message.ts";

it.each([
  [
    new Error('404 "method: GET url: https://updates.test/feed.json"'),
    "Update server request failed (HTTP 404). Please retry.",
  ],
  [new Error(`No space left \r\n${"at ".repeat(200)}`), "No space left"],
  ["x".repeat(240), "x".repeat(240)],
  ["x".repeat(1000), `${"x".repeat(239)}…`],
  [new Error(""), "The update failed. Please retry."],
])("shows the error '%s' as '%s'", (error, message) => {
  expect(normalizeUpdaterErrorMessage(error)).toBe(message);
});
