/*
 * Checks how a spec's kind gives the type of a node's row: `prebakedTransform` shares `transform`,
 * a listed kind stands for itself, and the read-only kind `model` throws.
 */
import { expect, it } from "vitest";
import { NodeTaxonomyError, writableDagNodeType } from "./node-kinds.ts";

it("derives a node's type from its spec, and fails for a spec without a type", () => {
  expect(writableDagNodeType({ kind: "prebakedTransform", engine: "duckdb" })).toBe("transform");
  expect(writableDagNodeType({ kind: "parameter" })).toBe("parameter");
  expect(() => writableDagNodeType({ kind: "model", engine: "warehouse" })).toThrow(
    new NodeTaxonomyError({
      message:
        "Cannot derive writable target DAG node type for spec kind: model (engine: warehouse)",
    }),
  );
});
