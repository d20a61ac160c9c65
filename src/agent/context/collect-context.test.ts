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
  { rule: "explicit replaces", sent: [ofProject, other, explicit], kept: [explicit, other] },
  { rule: "explicit stays", sent: [explicit, ofProject], kept: [explicit] },
  { rule: "ids count across types", sent: [metric, explicit], kept: [metric] },
  { rule: "only a dataset replaces", sent: [ofProject, metric], kept: [ofProject] },
  { rule: "each step once", sent: [step(1), step(2), step(1)], kept: [step(1), step(2)] },
  { rule: "damaged steps", sent: [step(0), step(1, "no-uuid"), step(1)], kept: [step(0), step(1)] },
  { rule: "no id, no item", sent: [null, 7, {}, { id: 7 }, other], kept: [other] },
])("$rule", ({ sent, kept }) => {
  expect(collectContextItems(sent.map((item) => message(item)))).toEqual(kept);
});

it("takes nothing from viewed pages and damaged messages", () => {
  const viewed = { type: "data-viewing-context", data: { pathname: "/", items: [explicit] } };
  const parts = [viewed, null, { type: "data-context" }, { type: "data-context", data: {} }];
  expect(collectContextItems([null, { parts: "x" }, { parts }])).toEqual([]);
});
