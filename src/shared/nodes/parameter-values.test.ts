/*
 * Resolves parameter values against small in-memory nodes and compares them with the values a
 * query would be filled with. `resolve` turns a table of upstream nodes into a spec and a summary
 * loader, and returns the filled values together with the alias hits reported on the way. The
 * logger is tested apart from it, with `console.warn` replaced and restored after each test.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import type { NodeSpec, NodeSummary } from "./node-spec.ts";
import {
  type ParameterAliasHit,
  parameterAliasHitLogger,
  resolveNodeParameterValues,
} from "./parameter-values.ts";

/** Resolves the values for a query. `upstream` has the query's input nodes by id. */
function resolve(
  query: Partial<NodeSpec>,
  upstream: Record<string, { name?: string; spec: NodeSpec }>,
  parameterValues: Record<string, unknown> = {},
) {
  const hits: ParameterAliasHit[] = [];
  // `query` is spread last, so a case can replace the kind or the inputs.
  const values = resolveNodeParameterValues({
    spec: { kind: "local_query", inputs: Object.keys(upstream).map(input), ...query },
    parameterValues,
    loadNodeSummary: (nodeId): NodeSummary | undefined =>
      upstream[nodeId] && {
        nodeId,
        nodeName: upstream[nodeId].name ?? "",
        nodeType: upstream[nodeId].spec.kind,
        versionId: "v",
        spec: upstream[nodeId].spec,
      },
    onAliasHit: (hit) => hits.push(hit),
  });
  return { values, hits };
}
const input = (nodeId: string) => ({ role: "data", nodeId });
const parameter = (fields: object = {}) => ({ kind: "parameter", ...fields });

describe("resolveNodeParameterValues", () => {
  // The name `Region Filter` becomes `region_filter` and, without its affix, `region`; the label
  // becomes `area`. Both are placeholders in the SQL, so one value fills two. `region_filter` is
  // no placeholder and appears only when supplied.
  it("finds a value under any key of its parameter, and fills all matching placeholders", () => {
    const code = "select {{region}}, {{ 'area' }}";
    const upstream = { p: { name: "Region Filter", spec: parameter({ label: "Area" }) } };
    const filled = { p: "EU", region: "EU", area: "EU" };
    expect(resolve({ code }, upstream, { p: "EU" })).toEqual({ values: filled, hits: [] });
    expect(resolve({ code }, upstream, { region_filter: "EU" })).toEqual({
      values: { ...filled, region_filter: "EU" },
      hits: [{ keyForm: "node_name", surface: "shared_identity", parameterNodeId: "p" }],
    });
    expect(resolve({ code }, upstream, { area: "EU" }).values).toEqual(filled);
  });

  // In the first row the id `p` is tried before the name key `region`. Its null ends the search,
  // so the 2 is not read and the default 1 applies.
  it.each([
    ["a null means the default, even if another key has a value", { p: null, region: 2 }, 1],
    ["a supplied value wins over the default", { p: 3 }, 3],
  ])("chooses between a supplied value and the default: %s", (_name, supplied, expected) => {
    const upstream = { p: { name: "Region", spec: parameter({ defaultValue: 1 }) } };
    expect(resolve({}, upstream, supplied).values["p"]).toBe(expected);
  });

  // A default counts as soon as the spec has the field, even if it holds null.
  it("accepts null as a default, and sets nothing if there is no value", () => {
    expect(resolve({}, { p: { spec: parameter({ defaultValue: null }) } }).values).toEqual({
      p: null,
    });
    expect(resolve({}, { p: { spec: parameter() } }).values).toEqual({});
  });

  it.each([
    [{ parameterType: "select" }, ["a"], "a"],
    [{ parameterType: "select" }, ["a", "b"], ["a", "b"]],
    [{ parameterType: "select", multiple: true }, ["a"], ["a"]],
    [{ parameterType: "text" }, ["a"], ["a"]],
  ])(
    "a parameter with the settings %j turns the supplied value %j into %j",
    (fields, supplied, expected) => {
      expect(resolve({}, { p: { spec: parameter(fields) } }, { p: supplied }).values["p"]).toEqual(
        expected,
      );
    },
  );

  it("fills the placeholders that an input's mapping names, even the placeholder __proto__", () => {
    // The computed key creates an own property; a plain `__proto__:` in the literal would set the
    // prototype instead.
    const inputs = [
      { ...input("range"), paramMapping: { start: "startDate", end: "endDate" } },
      { ...input("text"), paramMapping: { ["__proto__"]: "value", size: "length" } },
    ];
    const upstream = {
      range: { spec: parameter({ defaultValue: { startDate: "2024-01-01" } }) },
      text: { spec: parameter({ defaultValue: "x" }) },
    };
    const { values } = resolve({ inputs }, upstream);
    // `end` is absent because the value has no `endDate`, and `size` because fields are read only
    // from objects, not from the text `x`.
    expect(Object.entries(values)).toEqual([
      ["range", { startDate: "2024-01-01" }],
      ["start", "2024-01-01"],
      ["text", "x"],
      ["__proto__", "x"],
    ]);
  });

  it("uses the last input if two inputs fill the same placeholder", () => {
    const mapped = (nodeId: string) => ({ ...input(nodeId), paramMapping: { p: "value" } });
    const upstream = {
      a: { spec: parameter({ defaultValue: 1 }) },
      b: { spec: parameter({ defaultValue: 2 }) },
    };
    const { values } = resolve({ inputs: [mapped("a"), mapped("b")] }, upstream);
    // Inputs look values up among the supplied ones alone. If `b` could see the `p` that `a`
    // wrote, its mapping key would find 1 there, and `b` would not be 2.
    expect(values).toEqual({ a: 1, p: 2, b: 2 });
  });

  it("treats inputs without a mapping as tables in a warehouse query", () => {
    const upstream = { p: { spec: parameter({ defaultValue: 1 }) } };
    expect(resolve({ kind: "warehouse_query" }, upstream).values).toEqual({});
  });
});

describe("parameterAliasHitLogger", () => {
  afterEach(() => vi.restoreAllMocks());

  it("warns once for each parameter and key form, up to its limit", () => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const log = parameterAliasHitLogger({ maxEntries: 2 });
    const hit = { keyForm: "node_name", surface: "s", parameterNodeId: "p" } as const;
    for (const each of [hit, hit, { ...hit, parameterNodeId: "q" }, { ...hit, surface: "t" }]) {
      log(each);
    }
    log({ ...hit, parameterNodeId: "r" });
    // The surface is not part of the logger's key, so the hit from `t` repeats the first one. `p`
    // and `q` use up the limit of 2, so `r` is dropped.
    expect(warn.mock.calls).toEqual([
      ["parameter.alias_hit", hit],
      ["parameter.alias_hit", { ...hit, parameterNodeId: "q" }],
    ]);
    expect(parameterAliasHitLogger()).toBe(parameterAliasHitLogger());
  });
});
