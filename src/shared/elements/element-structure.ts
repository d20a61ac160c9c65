/**
 * Checks what the schemas of an element tree cannot say: which elements need a tag, which values
 * the tabs of a Tabs component take, and whether every binding fits the place where it stands.
 */
import { Effect, Either, Schema } from "effect";
import type { JsonObject, JsonValue } from "../../base/json-value.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { ElementTreeError } from "./element-errors.ts";
import {
  BoundValueSchema,
  ElementActionsSchema,
  type ElementNode,
  type ElementRow,
  EmbeddedElementSchema,
} from "./element-records.ts";
import { formatSchemaIssues } from "./schema-issues.ts";

/** Fails with the first error. Checks siblings from last to first. */
export const validateElementStructure = Effect.fn("elements.validateElementStructure")(function* (
  root: ElementNode,
) {
  // The walk keeps its own stack. Each entry carries the Tabs components above its element, so a
  // binding can be checked without looking back up the tree.
  const pending: OwnedElement[] = [{ element: root, tabsOwners: new Map() }];
  for (let next = pending.pop(); next; next = pending.pop()) {
    const embedded: ElementNode[] = [];
    // This call fills `embedded` with the elements it finds in attributes. It does not check them;
    // they join the stack below and go through the same checks as children.
    const fault = faultOfElement(next, embedded);
    if (fault) {
      return yield* fault;
    }
    const { element } = next;
    // The cast holds because the check above has passed: anything but a non-empty list of strings
    // would have failed in `faultOfTabs`.
    const activeValues = element.attrs?.["__tabsValues"] as readonly string[] | undefined;
    // The map is copied because siblings share the one they were given; adding to it in place
    // would show this Tabs component to elements outside it. The entry comes after the element's
    // own check, so the attributes of a Tabs component cannot bind to that same component.
    const tabsOwners = activeValues
      ? new Map(next.tabsOwners).set(element.id, activeValues)
      : next.tabsOwners;
    for (const each of [...embedded, ...(element.children ?? [])]) {
      pending.push({ element: each, tabsOwners });
    }
  }
});

/** Fails unless the list names every child of the parent exactly once. */
export const validateSiblingReorder = Effect.fn("elements.validateSiblingReorder")(function* (
  rows: readonly Pick<ElementRow, "id" | "parentElementId">[],
  parentElementId: string | null,
  orderedIds: readonly string[],
) {
  const children = rows.filter((row) => row.parentElementId === parentElementId);
  const expected = children.map(({ id }) => id);
  // For the children a and b, the order [b, a] passes, while [a], [a, a] and [a, b, c] fail. Two
  // empty lists match, so a parent without children accepts an empty order.
  if (!isSameSet(orderedIds, expected)) {
    const list = (ids: readonly string[]) => ids.join(", ") || "none";
    return yield* new ElementTreeError({
      code: "INVALID_REORDER",
      message: `Reorder must contain every child of ${parentElementId ?? "the document root"} exactly once (expected: ${list(expected)}; received: ${list(orderedIds)})`,
    });
  }
});

/** The ids of the Tabs components around an element, with the values that each of them can take. */
type TabsOwners = ReadonlyMap<string, readonly string[]>;
interface OwnedElement {
  readonly element: ElementNode;
  readonly tabsOwners: TabsOwners;
}

/** Returns the first error of the element itself. Adds elements in its attributes to `found`. */
function faultOfElement(
  { element, tabsOwners }: OwnedElement,
  found: ElementNode[],
): ElementTreeError | null {
  const { kind, tag = "", children = [], attrs = {} } = element;
  if (kind === "text" && tag.trim() !== "") {
    return invalidElement(element, "is text and must not have a tag");
  }
  if (kind === "text" && children.length > 0) {
    return invalidElement(element, "is text and must not have child elements");
  }
  if (kind !== "text" && tag.trim() === "") {
    const problem = `has kind '${kind}' and requires a non-empty tag`;
    return invalidElement(element, problem);
  }
  const { __visible: visible, __actions: actions, __tabsValues: tabsValues } = attrs;
  // Only the presence of `__bind` is tested here. `faultOfValue` reaches the same binding later
  // under the path `attrs.__visible` and has it decoded and checked there.
  if (visible !== undefined && typeof visible !== "boolean" && !hasKey(visible, "__bind")) {
    const problem = "has an invalid '__visible' value: expected a boolean or a binding";
    return invalidBinding(element, problem);
  }
  if (actions !== undefined && !Schema.is(ElementActionsSchema)(actions)) {
    return invalidBinding(element, "has an invalid '__actions' value");
  }
  // A `__tabsValues` that is no list of strings becomes an empty list, which `faultOfTabs`
  // refuses, so a malformed value is reported and not ignored. The attributes are searched only if
  // the Tabs check finds nothing.
  return (
    (tabsValues === undefined ? null : faultOfTabs(element, textsOf(tabsValues) ?? [])) ??
    faultOfValue({ element, tabsOwners }, attrs, "attrs", found)
  );
}

function faultOfTabs(
  element: ElementNode,
  activeValues: readonly string[],
): ElementTreeError | null {
  const defaultValue = element.attrs?.["defaultValue"];
  // The later checks rely on this one: from here on the active values are non-empty, distinct and
  // not blank, and the default is one of them.
  if (
    !isComponent(element, "Tabs") ||
    activeValues.length === 0 ||
    activeValues.some(isBlank) ||
    hasRepeats(activeValues) ||
    !activeValues.some((value) => value === defaultValue)
  ) {
    return invalidBinding(element, "has invalid Tabs-owned active values");
  }
  const literalValues: string[] = [];
  const boundValues: string[] = [];
  for (const trigger of triggersBelow(element)) {
    const value = trigger.attrs?.["value"];
    if (typeof value === "string") {
      literalValues.push(value);
      continue;
    }
    // A trigger without a literal value must look its value up from the active value of this same
    // Tabs component, with one lookup entry for each active value.
    const values = valuesOfLookup(value, element.id, activeValues);
    if (values === null) {
      const problem = `has a TabsTrigger '${trigger.id}' whose value is neither a literal finite value nor a complete Tabs-owned active lookup into its own finite values`;
      return invalidBinding(element, problem);
    }
    boundValues.push(...values);
  }
  // A valid lookup has at least one entry, so no bound values means that no trigger is bound. The
  // literals must then match the active values exactly: for a and b, the triggers [b, a] pass, but
  // [a] and [a, a] fail.
  if (boundValues.length === 0) {
    return isSameSet(literalValues, activeValues)
      ? null
      : invalidBinding(
          element,
          "Tabs-owned active values must match its finite TabsTrigger values",
        );
  }
  // With bound triggers the default counts as covered too. For the active values a, b, c with
  // default a, a literal trigger b and a trigger whose lookup gives c for every key are enough.
  // Bound values may repeat, literal ones may not.
  const covered = new Set<unknown>([defaultValue, ...literalValues, ...boundValues]);
  return !hasRepeats(literalValues) &&
    literalValues.every((value) => activeValues.includes(value)) &&
    activeValues.every((value) => covered.has(value))
    ? null
    : invalidBinding(
        element,
        "Tabs-owned trigger values must stay inside and cover its finite active values",
      );
}

/** Returns the triggers of a Tabs component in document order, without those of nested Tabs. */
function triggersBelow({ children = [] }: ElementNode): ElementNode[] {
  // A nested Tabs component is skipped with everything below it, because its triggers belong to
  // its own check. A trigger is searched as well, so triggers inside it are also returned.
  return children.flatMap((child) =>
    isComponent(child, "Tabs")
      ? []
      : [...(isComponent(child, "TabsTrigger") ? [child] : []), ...triggersBelow(child)],
  );
}

/**
 * Returns the values that a trigger can get through a binding to its own Tabs component. Returns
 * null if `value` is no valid binding to this component.
 */
function valuesOfLookup(
  value: JsonValue | undefined,
  tabsId: string,
  activeValues: readonly string[],
): readonly string[] | null {
  const bound = Schema.decodeUnknownOption(BoundValueSchema)(value);
  if (bound._tag === "None" || bound.value.__bind.kind !== "tabsActive") {
    return null;
  }
  const { tabsId: boundId, lookup } = bound.value.__bind;
  const values = textsOf(Object.values(lookup));
  // The keys must be exactly the active values, and each result must be one of them. `values` is
  // null if some result is not a string, and the optional call then leads to null as well.
  return boundId === tabsId &&
    isSameSet(Object.keys(lookup), activeValues) &&
    values?.every((each) => activeValues.includes(each))
    ? values
    : null;
}

/**
 * Returns the first error in an attribute value, which may hold bindings and elements at any depth.
 */
function faultOfValue(
  owned: OwnedElement,
  value: JsonValue,
  path: string,
  found: ElementNode[],
): ElementTreeError | null {
  if (typeof value !== "object" || value === null) {
    return null;
  }
  // A binding is checked as a whole and its contents are not searched. This test comes first, so a
  // record with both keys is treated as a binding.
  if (hasKey(value, "__bind")) {
    return faultOfBinding(owned, value, path);
  }
  if (hasKey(value, "__element")) {
    const decoded = Schema.decodeUnknownEither(EmbeddedElementSchema)(value);
    if (Either.isLeft(decoded)) {
      const problem = `has an invalid embedded element at ${path}: ${formatSchemaIssues(decoded.left)}`;
      return invalidElement(owned.element, problem);
    }
    // The embedded element is only collected. `validateElementStructure` checks it later, with the
    // Tabs components that surround it.
    found.push(decoded.right.__element);
    return null;
  }
  for (const [key, member] of Object.entries<JsonValue>(value)) {
    // `Object.entries` gives the indexes of an array as keys, so a place reads like
    // `attrs.items[0].label`.
    const place = Array.isArray(value) ? `${path}[${key}]` : `${path}.${key}`;
    const fault = faultOfValue(owned, member, place, found);
    if (fault) {
      return fault;
    }
  }
  return null;
}

function faultOfBinding(
  { element, tabsOwners }: OwnedElement,
  value: JsonObject,
  path: string,
): ElementTreeError | null {
  const decoded = Schema.decodeUnknownEither(BoundValueSchema)(value);
  if (Either.isLeft(decoded)) {
    const problem = `has an invalid binding at ${path}: ${formatSchemaIssues(decoded.left)}`;
    return invalidBinding(element, problem);
  }
  const binding = decoded.right.__bind;
  // Every value that a lookup can give must be a boolean if the path ends in `.__visible`.
  // Elsewhere any value will do.
  const canStandHere = (values: readonly JsonValue[]) =>
    !path.endsWith(".__visible") || values.every((each) => typeof each === "boolean");

  if (binding.kind === "tabsActive") {
    const { tabsId, lookup } = binding;
    const activeValues = tabsOwners.get(tabsId);
    // `activeValues` is undefined if the named Tabs component does not surround this element. For
    // the active values a and b, a lookup with only the key a fails, since b would have no result.
    const fits =
      activeValues !== undefined &&
      isSameSet(Object.keys(lookup), activeValues) &&
      canStandHere(Object.values(lookup));
    return fits
      ? null
      : invalidBinding(element, `has an invalid Tabs-owned active binding at ${path}`);
  }
  if (binding.kind === "params") {
    const { params, lookup, fallback } = binding;
    // The binding needs at least two distinct names that are not blank. The fallback is held to
    // the same rule as the lookup results; a fallback of null counts as given, and only undefined
    // is left out.
    const fits =
      params.length >= 2 &&
      !params.some(isBlank) &&
      !hasRepeats(params) &&
      canStandHere([...Object.values(lookup), ...(fallback === undefined ? [] : [fallback])]);
    return fits
      ? null
      : invalidBinding(element, `has an invalid multi-parameter binding at ${path}`);
  }
  // For the other kinds of binding, decoding with the schema is the whole check.
  return null;
}

function invalidElement({ id }: ElementNode, problem: string): ElementTreeError {
  const message = `Element '${id}' ${problem}`;
  return new ElementTreeError({ code: "INVALID_ELEMENT", elementId: id, message });
}

function invalidBinding({ id }: ElementNode, problem: string): ElementTreeError {
  const message = `Element '${id}' ${problem}`;
  return new ElementTreeError({ code: "INVALID_BIND", elementId: id, message });
}

function isComponent({ kind, tag }: ElementNode, name: string): boolean {
  return kind === "component" && tag === name;
}

function hasKey(value: JsonValue, key: string): value is JsonObject {
  return isPlainRecord(value) && Object.hasOwn(value, key);
}

/**
 * An empty list passes and is returned as it is, so callers that need a value must check the
 * length themselves.
 */
function textsOf(value: JsonValue): readonly string[] | null {
  return Array.isArray(value) && value.every((item) => typeof item === "string") ? value : null;
}

function isBlank(text: string): boolean {
  return text.trim() === "";
}

function hasRepeats(values: readonly string[]): boolean {
  return new Set(values).size < values.length;
}

/** Whether both lists hold the same values in any order, without repeats. */
function isSameSet(values: readonly string[], others: readonly string[]): boolean {
  // Repeats are looked for in `values` alone, so the list that may hold them goes first. The Tabs
  // checks pass the active values second, which `faultOfTabs` has already found distinct.
  const distinct = new Set(values);
  return (
    values.length === others.length &&
    distinct.size === values.length &&
    others.every((other) => distinct.has(other))
  );
}
