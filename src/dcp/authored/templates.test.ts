/*
 * Fills in templates from one shared set of scopes, as plain text and as a body that keeps types.
 */
import { describe, expect, it } from "vitest";
import { renderAuthoredBody, renderAuthoredTemplate } from "./templates.ts";

const scopes = {
  input: { id: 7, name: "a b", tags: ["x", null, 2.5], filter: { open: true } },
  secret: { key: "s3" },
  page: { index: 0 },
};

describe("renderAuthoredTemplate", () => {
  // `constructor` must come out empty, because an inherited member is not a value of the input.
  it.each([
    ["{{input.id}}/{{page.index}}?{{secret.key}}", "7/0?s3"],
    ["{{input.name}}", "a b"],
    ["{{input.tags}} {{input.filter}}", "x,,2.5 [object Object]"],
    ["[{{input.missing}}{{input.constructor}}]", "[]"],
    ["{{ input.id }} {{other.id}}", "{{ input.id }} {{other.id}}"],
  ])("fills in the template %s", (template, text) => {
    expect(renderAuthoredTemplate(template, scopes)).toBe(text);
  });
});

it("a body keeps the type of a value that replaces a whole string, and leaves out missing values", () => {
  const template = {
    id: "{{input.id}}",
    text: "id={{input.id}}",
    filter: "{{input.filter}}",
    absent: "{{input.absent}}",
    list: ["{{input.absent}}", 1, null],
    "{{input.id}}": true,
  };
  // JSON text shows the difference for missing values: the member `absent` disappears, while in
  // the list null keeps the position. Member names are not filled in.
  expect(JSON.stringify(renderAuthoredBody(template, scopes))).toBe(
    '{"id":7,"text":"id=7","filter":{"open":true},"list":[null,1,null],"{{input.id}}":true}',
  );
});
