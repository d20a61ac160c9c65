import { describe, expect, it } from "vitest";
import {
  compileDatasetVisibilityPolicy,
  type DatasetVisibilityPolicy,
  globMatches,
  resolveDatasetVisibility,
} from "./dataset-visibility.ts";

it.each([
  { pattern: "sales_*", matching: ["sales_2024", "sales_"], other: ["Sales_2024", "my_sales_1"] },
  { pattern: "a*b*a", matching: ["aba", "a-b-b-a"], other: ["aa", "ab", "ba"] },
  { pattern: "ab*ba", matching: ["abba"], other: ["aba"] },
  { pattern: "a.c", matching: ["a.c"], other: ["abc"] },
  { pattern: "*", matching: ["", "x\ny"], other: [] },
])("the glob $pattern matches whole names", ({ pattern, matching, other }) => {
  expect([...matching, ...other].filter((name) => globMatches(pattern, name))).toEqual(matching);
});

describe("resolveDatasetVisibility", () => {
  const resolve = (rawPolicy: unknown, datasetName: string, currentAccess: string | null = null) =>
    resolveDatasetVisibility({ datasetName, currentAccess, rawPolicy, whenNoRule: "public" });

  it.each([
    { policy: { dataset: { includes: ["sales_.*"] } }, name: "s.sales_eu", is: "public" },
    { policy: { dataset: { includes: ["sales_.*"] } }, name: "s.pre_sales_eu", is: "hidden" },
    { policy: { dataset: { excludes: ["a|b"] } }, name: "s.ab", is: "public" },
    { policy: { dataset: { includes: ["a", "b"], excludes: ["b"] } }, name: "s.b", is: "hidden" },
    { policy: { dataset: { includes: [] } }, name: "s.a", is: "hidden" },
    { policy: { schema: { includes: ["public"] } }, name: "public.a.b", is: "public" },
    { policy: { schema: { includes: ["public"] } }, name: "orders", is: "hidden" },
    { policy: { syntax: "glob", dataset: { includes: ["a.*"] } }, name: "s.a.b", is: "public" },
  ])("with the policy $policy, the dataset $name is $is", ({ policy, name, is }) => {
    expect(resolve(policy, name)).toBe(is);
  });

  it("keeps a dataset's visibility when the policy is broken", () => {
    const broken = { dataset: { includes: ["(", "orders"] } };
    expect(resolve(broken, "s.other")).toBe("public");
    expect(resolve(broken, "s.orders", "hidden")).toBe("hidden");
    expect(resolve({ syntax: "sql" }, "s.other", "public")).toBe("public");
  });
});

it("reports each invalid pattern with its place and the reason", () => {
  const refused = (policy: DatasetVisibilityPolicy) => {
    const compiled = compileDatasetVisibilityPolicy(policy);
    return compiled.ok ? [] : compiled.invalid;
  };
  const long = "a".repeat(201);
  expect(
    refused({ syntax: "glob", schema: { excludes: ["a?"] }, dataset: { includes: ["ok", long] } }),
  ).toEqual([
    {
      level: "schema",
      list: "excludes",
      pattern: "a?",
      reason: "Only * is supported as a wildcard; ? is not.",
    },
    {
      level: "dataset",
      list: "includes",
      pattern: long,
      reason: "Pattern is longer than 200 characters.",
    },
  ]);
  // Inside `^(?:…)$`, this pattern would match every name that begins with x.
  expect(refused({ syntax: "regex", dataset: { includes: ["x)|(?:y"] } })).toMatchObject([
    { pattern: "x)|(?:y", reason: expect.stringContaining("Unmatched ')'") },
  ]);
});
