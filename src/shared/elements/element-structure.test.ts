/*
 * Checks the exact messages with which element trees and reorderings of siblings are refused.
 * Small builders make plain objects, `verdict` decodes them with the record schema and runs the
 * structure check, and `messageOf` reduces the outcome to one string. Since decoding comes first,
 * a malformed node makes the test throw and yields no verdict. Attributes are decoded only as
 * JSON, so malformed bindings, actions and embedded elements do reach the structure check.
 */
import { Cause, Effect, Exit, Schema } from "effect";
import { describe, expect, it } from "vitest";
import { type ElementNode, ElementNodeSchema } from "./element-records.ts";
import { validateElementStructure, validateSiblingReorder } from "./element-structure.ts";

/**
 * A valid component unless `fields` says otherwise; the spread comes last so that it can replace
 * the tag.
 */
const node = (id: string, fields: { tag?: string; attrs?: object; children?: object[] } = {}) => ({
  id,
  kind: "component",
  tag: "Box",
  ...fields,
});
/**
 * The id "t" is also the default target of `tabsActive`, so a binding placed among `children`
 * refers to the tabs around it.
 */
const tabs = (values: unknown, defaultValue: unknown, ...children: object[]) =>
  node("t", { tag: "Tabs", attrs: { __tabsValues: values, defaultValue }, children });
const trigger = (id: string, value: unknown) => node(id, { tag: "TabsTrigger", attrs: { value } });
/**
 * `lookup` maps the active value of the tabs to the value that the attribute takes.
 */
const tabsActive = (lookup: object, tabsId = "t") => ({
  __bind: { kind: "tabsActive", tabsId, lookup },
});
const params = (names: string[], lookup = {}) => ({
  __bind: { kind: "params", params: names, lookup },
});

/** Returns the message of the error, or "valid". */
function verdict(root: object): string {
  const decoded: ElementNode = Schema.decodeUnknownSync(ElementNodeSchema)(root);
  return messageOf(Effect.runSyncExit(validateElementStructure(decoded)));
}
/**
 * `runSyncExit` returns failures instead of throwing them, and `Cause.squash` extracts the single
 * error whose message is compared.
 */
const messageOf = (exit: Exit.Exit<void, Error>) =>
  Exit.match(exit, {
    onSuccess: () => "valid",
    onFailure: (cause) => (Cause.squash(cause) as Error).message,
  });

describe("validateElementStructure", () => {
  const bothTriggers = [trigger("ta", "a"), trigger("tb", "b")];
  // Whichever of the three values is active, a trigger with this binding selects "b". Beside a
  // trigger for "a" it covers "a" and "b", so "c" is covered only if it is the default: default
  // "c" is valid below, default "a" is not.
  const toB = tabsActive({ a: "b", b: "b", c: "b" });

  // The messages are compared in full, so a change of wording or of the path notation, such as
  // `attrs.items[0].label`, must be repeated here. The binding with two mistakes shows that all
  // issues are listed in one message, not just the first.
  it.each<[string, object, string]>([
    ["a text with a blank tag", { id: "x", kind: "text", tag: "  " }, "valid"],
    [
      "a text with a tag",
      { id: "x", kind: "text", tag: "p" },
      "Element 'x' is text and must not have a tag",
    ],
    [
      "a component with a blank tag",
      node("x", { tag: "  " }),
      "Element 'x' has kind 'component' and requires a non-empty tag",
    ],
    [
      "a visibility that is a text",
      node("x", { attrs: { __visible: "yes" } }),
      "Element 'x' has an invalid '__visible' value: expected a boolean or a binding",
    ],
    [
      "a visibility that a parameter decides",
      node("x", { attrs: { __visible: { __bind: { kind: "param", param: "show" } } } }),
      "valid",
    ],
    [
      "an action with an unknown key",
      node("x", { attrs: { __actions: { onClick: { kind: "setParameters", patch: {}, x: 1 } } } }),
      "Element 'x' has an invalid '__actions' value",
    ],
    ["tabs with their triggers", tabs(["a", "b"], "a", ...bothTriggers), "valid"],
    [
      "tabs with an unknown default",
      tabs(["a"], "b"),
      "Element 't' has invalid Tabs-owned active values",
    ],
    [
      "tabs with a missing trigger",
      tabs(["a", "b"], "a", trigger("ta", "a"), trigger("tb", "a")),
      "Element 't' Tabs-owned active values must match its finite TabsTrigger values",
    ],
    [
      "tabs with a trigger whose value is a number",
      tabs(["a"], "a", node("box", { children: [trigger("t1", 1)] })),
      "Element 't' has a TabsTrigger 't1' whose value is neither a literal finite value nor a complete Tabs-owned active lookup into its own finite values",
    ],
    [
      "tabs with a value that only the default selects",
      tabs(["a", "b", "c"], "c", trigger("ta", "a"), trigger("tb", toB)),
      "valid",
    ],
    [
      "tabs with a value that nothing selects",
      tabs(["a", "b", "c"], "a", trigger("ta", "a"), trigger("tb", toB)),
      "Element 't' Tabs-owned trigger values must stay inside and cover its finite active values",
    ],
    [
      "a binding to the tabs around it",
      tabs(["a"], "a", trigger("ta", "a"), node("x", { attrs: { list: [tabsActive({ a: 1 })] } })),
      "valid",
    ],
    [
      "a binding to tabs that are not around it",
      node("x", { attrs: { items: [{ label: tabsActive({ a: 1 }) }] } }),
      "Element 'x' has an invalid Tabs-owned active binding at attrs.items[0].label",
    ],
    [
      "a binding to one parameter twice",
      node("x", { attrs: { title: params(["p", "p"]) } }),
      "Element 'x' has an invalid multi-parameter binding at attrs.title",
    ],
    [
      "a visibility that is looked up as text",
      node("x", { attrs: { __visible: params(["p", "q"], { a: "yes" }) } }),
      "Element 'x' has an invalid multi-parameter binding at attrs.__visible",
    ],
    [
      "a binding with a wrong and an unknown key",
      node("x", { attrs: { title: { __bind: { kind: "param", param: 1, extra: 1 } } } }),
      `Element 'x' has an invalid binding at attrs.title: __bind.extra: is unexpected, expected: "kind" | "param" | "format" | "template" | "lookup" | "fallback"; __bind.param: Expected string, actual 1`,
    ],
    [
      "an embedded text with a child",
      node("x", {
        attrs: {
          icon: { __element: { id: "e", kind: "text", children: [{ id: "c", kind: "text" }] } },
        },
      }),
      "Element 'e' is text and must not have child elements",
    ],
  ])("reports the errors of %s, if any", (_name, root, expected) => {
    expect(verdict(root)).toBe(expected);
  });

  it("refuses tabs that bind to themselves, and says where an embedded element is invalid", () => {
    // Valid on its own, so the refusal below can come only from the added title. Tabs do not count
    // as being around themselves.
    const own = tabs(["a"], "a", trigger("ta", "a"));
    expect(verdict({ ...own, attrs: { ...own.attrs, title: tabsActive({ a: 1 }) } })).toBe(
      "Element 't' has an invalid Tabs-owned active binding at attrs.title",
    );
    // Only the start of the message and the path to the wrong id are matched; the rest of the text
    // is left open.
    expect(
      verdict(node("x", { attrs: { icon: { __element: { id: 1, kind: "text", extra: 1 } } } })),
    ).toMatch(/^Element 'x' has an invalid embedded element at attrs\.icon: .*__element\.id: /);
  });

  it("checks the last child first and embedded elements after all children", () => {
    // Each such node is wrong in the same way, so the id in the message tells which one was
    // checked first.
    const wrong = (id: string) => ({ id, kind: "text", tag: "p" });
    const attrs = { icon: { __element: wrong("embedded") } };
    const children = [wrong("first"), wrong("last")];
    expect(verdict(node("x", { attrs, children }))).toContain("'last'");
    // With a valid child in place of the wrong ones, the check gets as far as the embedded
    // element.
    expect(verdict(node("x", { attrs, children: [node("y")] }))).toContain("'embedded'");
  });
});

it.each([
  ["p", ["b", "a"], "valid"],
  [null, [], "valid"],
  ["p", ["a"], "every child of p exactly once (expected: a, b; received: a)"],
  ["p", ["a", "a"], "every child of p exactly once (expected: a, b; received: a, a)"],
  [null, ["a"], "every child of the document root exactly once (expected: none; received: a)"],
])("reordering the children of %s as %j: %s", (parent, orderedIds, expected) => {
  // Both rows are children of "p" and none is at the root. That is why an empty order is valid for
  // a null parent, while naming "a" there fails with "expected: none".
  const rows = ["a", "b"].map((id) => ({ id, parentElementId: "p" }));
  const exit = Effect.runSyncExit(validateSiblingReorder(rows, parent, orderedIds));
  expect(messageOf(exit)).toContain(expected);
});
