/*
 * Checks which spec results when marks are edited on a chart, a custom visualization or one with a
 * replacement spec.
 */
import { expect, it } from "vitest";
import { buildChartVizSpec } from "./visualization-versions.ts";

const marks = ["bar"];

// The last case loses its title, because a stored spec without a config object contributes no
// fields.
it.each([
  [{ vizSpec: { type: "chart" }, newVizSpec: { type: "table" } }, { type: "table" }],
  [{ vizSpec: { type: "chart", marks: [], title: "t" } }, { type: "chart", marks, title: "t" }],
  [
    { vizSpec: { title: "t", config: { componentType: "Map", zoom: 2 } } },
    { title: "t", type: "custom", config: { componentType: "Map", zoom: 2, marks } },
  ],
  [{ vizSpec: { title: "t" } }, { type: "custom", config: { componentType: "Chart", marks } }],
])("adds the new marks to the stored spec, unless there is a new spec: %j", (args, expected) => {
  expect(buildChartVizSpec({ ...args, marks })).toEqual(expected);
});
