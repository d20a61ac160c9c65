import { expect, it } from "vitest";
import { collectContextItems } from "./collect-context.ts";

const message = (...items: unknown[]) => ({ parts: [{ type: "data-context", data: { items } }] });

const explicit = { type: "dataset", id: "x" };
const ofProject = { ...explicit, metadata: { expandedFromProjectId: "p" } };
const metric = { type: "metric", id: "x" };
const other = { type: "file", id: "y" };
const step = (sequence: number, investigationId = "6f9619ff-8b86-4d11-b42d-00c04fc964ff") => ({
  type: "investigation",
  id: "i",
  metadata: { investigationId, sequence },
});

it.each([
  {
    rule: "a dataset replaces the same one from a project",
    sent: [ofProject, other, explicit],
    kept: [explicit, other],
  },
  {
    rule: "a dataset from a project does not replace the same one",
    sent: [explicit, ofProject],
    kept: [explicit],
  },
  {
    rule: "items of different types with one id are duplicates",
    sent: [metric, explicit],
    kept: [metric],
  },
  {
    rule: "an item of another type does not replace a dataset",
    sent: [ofProject, metric],
    kept: [ofProject],
  },
  {
    rule: "each step of an investigation is kept once",
    sent: [step(1), step(2), step(1)],
    kept: [step(1), step(2)],
  },
  {
    rule: "damaged steps with one id are duplicates",
    sent: [step(0), step(1, "no-uuid"), step(1)],
    kept: [step(0), step(1)],
  },
  { rule: "items without an id are ignored", sent: [null, 7, {}, { id: 7 }, other], kept: [other] },
])("when attached items are collected, $rule", ({ sent, kept }) => {
  expect(collectContextItems(sent.map((item) => message(item)))).toEqual(kept);
});

it("open pages and damaged messages add no attached items", () => {
  const viewed = { type: "data-viewing-context", data: { pathname: "/", items: [explicit] } };
  const parts = [viewed, null, { type: "data-context" }, { type: "data-context", data: {} }];
  expect(collectContextItems([null, { parts: "x" }, { parts }])).toEqual([]);
});
