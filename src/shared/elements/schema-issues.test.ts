/*
 * Pins the exact text that `formatSchemaIssues` makes from real decoding failures: the limit on
 * places, the merging of messages and the form of a path.
 */
import { Either, Schema } from "effect";
import { expect, it } from "vitest";
import { formatSchemaIssues } from "./schema-issues.ts";

/**
 * Asks for all errors, since decoding otherwise stops at the first. A value that fits the schema
 * makes this helper throw.
 */
const read = (schema: Schema.Schema.AnyNoContext, value: unknown) =>
  formatSchemaIssues(
    Either.getOrThrow(Either.flip(Schema.decodeUnknownEither(schema, { errors: "all" })(value))),
  );

it("lists the first five invalid places and counts the others", () => {
  expect(read(Schema.Array(Schema.String), [1, 2, 3, 4, 5, 6, 7])).toBe(
    "[0]: Expected string, actual 1; [1]: Expected string, actual 2; [2]: Expected string, actual 3; [3]: Expected string, actual 4; [4]: Expected string, actual 5; and 2 more",
  );
});

it("merges the messages about one place, and leaves out messages about its parents", () => {
  const value = Schema.Union(Schema.String, Schema.Number, Schema.Struct({ deep: Schema.String }));
  expect(read(Schema.Struct({ a: value }), { a: true })).toBe(
    "a: Expected string | number | { readonly deep: string }, actual true",
  );
  // The string and number members of the union fail at `a`, a parent of `a.deep`, so their
  // messages are dropped.
  expect(read(Schema.Struct({ a: value }), { a: { deep: 1 } })).toBe(
    "a.deep: Expected string, actual 1",
  );
  expect(read(Schema.String, 1)).toBe("Expected string, actual 1");
});
