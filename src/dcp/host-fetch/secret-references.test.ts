/*
 * Checks that a reference set drops empty and repeated names, sorts the rest, and returns copies
 * that a caller can change without effect on the set.
 */
import { expect, it } from "vitest";
import { createDcpSecretReferenceSet } from "./secret-references.ts";

it("a running plugin can refer to its own secrets by name, but to no others", () => {
  const secrets = createDcpSecretReferenceSet(["b", "a", "b", "", "B"]);
  expect(secrets.keys()).toEqual(["B", "a", "b"]);
  expect(secrets.metadata()[1]).toEqual({ name: "a", available: true });
  expect(secrets.reference("a")).toEqual({ _tag: "DcpSecretReference", name: "a" });
  // A plain object would find this inherited name.
  expect(secrets.reference("constructor")).toBeUndefined();
  secrets.keys().push("c");
  expect(secrets.keys()).toHaveLength(3);
});
