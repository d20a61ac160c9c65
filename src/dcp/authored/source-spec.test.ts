/*
 * Builds sample sources with one part replaced by an invalid value, and expects an error whose
 * text names the rule or the field. Each case is a function, so the specification is built only
 * inside `expect`, which catches the throw.
 */
import { expect, it } from "vitest";
import { apiSource, sqlSource } from "../testing/sample-sources.ts";

const request = (url: string) => () =>
  apiSource({ request: { url, method: "GET", query: {}, headers: {} } });

it.each<[broken: () => unknown, message: string]>([
  [request("http://api.shop.test/"), "Authored source request.url must be an HTTPS URL"],
  [request("{{input.url}}"), "Authored source request.url must be an HTTPS URL"],
  // A slow regular expression would need minutes for this URL.
  [request("{".repeat(1_000_000)), "Authored source request.url must be an HTTPS URL"],
  [
    request("https://{{input.shop}}.shop.test/"),
    "Authored source request.url must use a static host for sandbox network permissions",
  ],
  [
    request("HTTPS://api.shop.test/"),
    "Authored source request.url must use a static host for sandbox network permissions",
  ],
  [
    () =>
      apiSource({
        incremental: { supported: true, cursorInputField: "since", cursorOutputPath: "next" },
      }),
    "Incremental sources require cursorInputField, cursorOutputPath, and a matching declared input field",
  ],
  [() => apiSource({ sourceKey: "../orders" }), '["sourceKey"]'],
  [
    () => sqlSource({ query: { sqlField: "sql", parametersField: "sql" } }),
    "sqlField and parametersField must be different",
  ],
  [
    () => sqlSource({ fingerprint: { type: "watermark", sql: "select '${day}'", parameters: {} } }),
    "Watermark SQL must use named parameters, not template interpolation",
  ],
])("refuses an invalid specification, and names the violated rule (case %#)", (broken, message) => {
  expect(broken).toThrow(message);
});

it.each([
  [() => apiSource({ label: "" }), "label"],
  [() => sqlSource({ label: "" }), "label"],
  [() => apiSource({ pagination: { type: "cursor", maxPages: 0 } }), "requestParameter"],
])("shows a short decode error that names the field (case %#)", (broken, field) => {
  expect(broken).toThrow(`["${field}"]`);
  // `[^]` also matches line breaks, so the limit of 700 characters applies to the message as a
  // whole, however many lines it has.
  expect(broken).toThrow(/^[^]{1,700}$/);
});
