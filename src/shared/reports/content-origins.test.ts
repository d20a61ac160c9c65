import { expect, it } from "vitest";
import {
  applyOriginToNodes,
  indexContentNodesById,
  sameContentIgnoringIdentity,
} from "./content-origins.ts";

it("sets the origin of nodes at every depth, but not of text leaves", () => {
  const leaf = { text: "Hi" };
  expect(
    applyOriginToNodes([{ type: "p", children: [leaf, { type: "b", text: "x" }] }, leaf], "human"),
  ).toEqual([
    { type: "p", origin: "human", children: [leaf, { type: "b", text: "x", origin: "human" }] },
    leaf,
  ]);
});

it("indexes nodes at every depth, and keeps the last of two with the same id", () => {
  const inner = { id: "a", type: "b" };
  const outer = { id: "a", type: "p", children: [inner, { id: "", type: "b" }] };
  expect([...indexContentNodesById([outer])]).toEqual([["a", inner]]);
});

it("compares content without ids and origins, but with the order of fields", () => {
  const node = { id: "1", type: "p", size: 2, children: [{ id: "2", type: "b", origin: "agent" }] };
  const same = sameContentIgnoringIdentity;
  expect(same(node, { type: "p", children: [{ type: "b" }], size: 2, origin: "human" })).toBe(true);
  expect(same(node, { size: 2, type: "p", children: [{ type: "b" }] })).toBe(false);
  expect(same(node, { ...node, children: [{ type: "i" }] })).toBe(false);
});
