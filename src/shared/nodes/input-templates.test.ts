/*
 * Checks how parameter values replace `{{name}}` templates in an external source's input.
 * `fillInputTemplates` reports a failure as an `Either`, while `templatedSourceInput` drops it and
 * returns the stored input.
 */
import { Either } from "effect";
import { describe, expect, it } from "vitest";
import {
  fillInputTemplates,
  parameterTemplateText,
  templatedSourceInput,
} from "./input-templates.ts";

// `$&` must be inserted as it is, although it has a meaning for `String.replace`.
const values = { limit: 50, ids: [1, 2], region: "EU $&", nothing: null };

describe("fillInputTemplates", () => {
  it("keeps a value's type if it replaces a whole text, and otherwise inserts it as text", () => {
    const input = {
      limit: "{{limit}}",
      deep: [{ ids: "{{ ids }}" }, "{{nothing}}", true],
      text: "{{region}}, rows {{limit}}",
      other: "{{'limit'}}",
    };
    // The quoted name in `other` does not count as a template, so that text stays as it is.
    expect(Either.getOrThrow(fillInputTemplates(input, values))).toEqual({
      limit: 50,
      deep: [{ ids: [1, 2] }, null, true],
      text: "EU $&, rows 50",
      other: "{{'limit'}}",
    });
  });

  // In the first input, `a` can be filled and `c` would fail too, but `b` comes before `c`, so its
  // failure alone is reported. `toString` is missing because only the values' own keys count.
  it.each([
    [
      { a: "{{limit}}", b: ["{{missing}}"], c: "x {{ids}}" },
      {
        reason: "MissingValue",
        message:
          'No value for parameter "missing". Connect the parameter node as an input with a paramMapping for "missing".',
      },
    ],
    [
      "rows {{ids}}",
      {
        reason: "UnsupportedValue",
        message:
          'Parameter "ids" is a list or object and can only fill a value that is exactly "{{ids}}".',
      },
    ],
    ["rows {{nothing}}", { reason: "UnsupportedValue", parameter: "nothing" }],
    ["{{toString}}", { reason: "MissingValue", parameter: "toString" }],
  ])("reports only the first failure in %j", (input, failure) => {
    // `flip` swaps the two sides, so the error is found under `right`.
    expect(Either.flip(fillInputTemplates(input, values))).toMatchObject({ right: failure });
  });
});

it("fills a source's request only if the source has upstream nodes and no value is missing", () => {
  const spec = { kind: "external_source", input: { q: "{{region}}", n: "{{limit}}" } };
  const inputs = [{ nodeId: "p" }];
  expect(templatedSourceInput({ ...spec, inputs }, values)).toEqual({ q: "EU $&", n: 50 });
  // `toBe` requires the same object: although `limit` is given, `n` stays unfilled because
  // `region` is missing.
  expect(templatedSourceInput({ ...spec, inputs }, { limit: 1 })).toBe(spec.input);
  expect(templatedSourceInput(spec, values)).toBe(spec.input);
  expect(parameterTemplateText(spec)).toBe("{{region}} {{limit}}");
});
