import { expect, it } from "vitest";
import {
  collectBindingNodeIdSet,
  collectVisualizationIds,
  dataBindingNodeIds,
  visualizationLinkInputs,
} from "./report-references.ts";

it("lists each visualization of a layout once, and reports empty ids", () => {
  const layout = [
    { visualizationId: "v2", children: [{ visualizationId: "v1" }, { visualizationId: "" }] },
    { visualizationId: "v2", props: { visualizationId: "not a child" } },
    { visualizationId: 3, children: { visualizationId: "not in a list" } },
  ];
  expect(collectVisualizationIds(layout)).toEqual({
    visualizationIds: ["v2", "v1"],
    issues: [
      {
        field: "visualizationId",
        value: "",
        path: [0, "children", 1, "visualizationId"],
        reason: "empty",
      },
    ],
  });
});

it("collects the nodes that visualization versions draw", () => {
  const items = [
    { dataBindings: [{ nodeId: "n2" }, null, { nodeId: "" }, { nodeId: 1 }] },
    { dataBindings: "n3" },
    { dataBindings: [{ nodeId: "n1" }, { nodeId: "n2" }] },
  ];
  expect(dataBindingNodeIds(items)).toEqual(["n2", "n1"]);
  expect(collectBindingNodeIdSet(items)).toEqual(new Set(["n2", "", "n1"]));
});

it("lists the existing links that have no visualization version", () => {
  expect(
    visualizationLinkInputs({
      content: { visualizationId: "v1" },
      existingVisualizationLinks: [
        { visualizationId: "v1", visualizationVersionId: "v1-3" },
        { visualizationId: "v2", visualizationVersionId: null },
      ],
    }),
  ).toEqual({
    contentVisualizationIds: ["v1"],
    existingVisualizationVersionIds: ["v1-3"],
    existingVisualizationIdsWithoutVersion: ["v2"],
  });
});
