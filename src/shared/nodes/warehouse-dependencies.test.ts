/*
 * Checks which inputs of a warehouse query move to dependsOn and which stay, down to the order of
 * the keys. One spec holds an input of each kind, and each row varies it and states the expected
 * result.
 */
import { expect, it } from "vitest";
import { normalizeWarehouseQueryDependencies } from "./warehouse-dependencies.ts";

const input = (nodeId: string) => ({ role: "data", nodeId });
const plain = input("A");
const mapped = { ...input("B"), paramMapping: { b: "value" } };
const referenced = input("C");
const related = { ...input("D"), role: "relation" };
/**
 * The reference differs from the id C in case and has blanks around it, yet it must count as a use
 * of that input.
 */
const spec = {
  kind: "warehouse_query",
  inputs: [plain, mapped, referenced, related],
  engine: "warehouse",
  code: "select * from {OUTPUTTABLENAME: c }",
};
const inputs = [mapped, referenced, related];

// In the second row dependsOn comes before the spread and must stay first. A is already listed and
// is not added again, while the repeated 1 stays because only texts are compared.
it.each<[string, object, object]>([
  ["moves plain inputs to dependsOn", spec, { ...spec, inputs, dependsOn: ["A"] }],
  [
    "adds plain inputs to existing dependencies, each id once",
    { dependsOn: ["X", "A", 1, 1], ...spec },
    { dependsOn: ["X", "A", 1, 1], ...spec, inputs },
  ],
  [
    "keeps repeated ids in a new dependsOn",
    { ...spec, inputs: [plain, plain] },
    { ...spec, inputs: [], dependsOn: ["A", "A"] },
  ],
  [
    "removes an empty dependsOn",
    { ...spec, inputs: [mapped], dependsOn: [] },
    { ...spec, inputs: [mapped] },
  ],
  [
    "does not change specs of other engines",
    { ...spec, engine: "duckdb" },
    { ...spec, engine: "duckdb" },
  ],
])("keeps the order of a spec's keys, and %s", (_name, given, normalized) => {
  // Comparing the JSON texts also compares the order of keys, which toEqual would ignore.
  expect(JSON.stringify(normalizeWarehouseQueryDependencies(given))).toBe(
    JSON.stringify(normalized),
  );
});
