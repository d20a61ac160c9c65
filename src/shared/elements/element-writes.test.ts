/*
 * Runs the element changes against a recording store and compares the exact operations that reach
 * it, in order. The store is built by the real `makeElementWriteStore` around fake promise
 * functions, so its error wrapping is exercised as well. Where defaults or limits belong to an
 * argument schema, the test decodes the input first, because the change functions take decoded
 * arguments and do not validate them.
 */
import { Effect, Schema } from "effect";
import { describe, expect, it } from "vitest";
import {
  CreateCommentArgs,
  ElementWriteError,
  ElementWriteStore,
  InsertElementRowsArgs,
  createComment,
  deleteElement,
  insertElementRows,
  makeElementWriteStore,
  reorderSiblings,
  resolveComment,
  updateElementText,
} from "./element-writes.ts";

/** Runs `write` on a store that records its operations. Operation number `failAt` fails. */
function run(write: Effect.Effect<void, ElementWriteError, ElementWriteStore>, failAt?: number) {
  const operations: [string, unknown][] = [];
  const cause = new Error("database is away");
  // The operation is recorded before it may fail, so the failing one is part of the list and
  // `failAt` counts from 1.
  const note = (name: string) => async (input: unknown) => {
    operations.push([name, input]);
    if (operations.length === failAt) {
      throw cause;
    }
  };
  const store = makeElementWriteStore({
    updateElement: note("updateElement"),
    upsertElement: note("upsertElement"),
    deleteElement: note("deleteElement"),
    insertComment: note("insertComment"),
    updateComment: note("updateComment"),
  });
  // `Effect.either` turns a failure into a value, so the promise resolves in both cases and a test
  // can inspect the error beside the recorded operations.
  const outcome = write.pipe(Effect.provideService(ElementWriteStore, store), Effect.either);
  return Effect.runPromise(outcome).then((result) => ({ operations, result, cause }));
}

describe("element writes", () => {
  it("marks an edited element as written by a human", async () => {
    const { operations } = await run(updateElementText({ docId: "d", elementId: "e", text: "x" }));
    expect(operations).toEqual([
      ["updateElement", { id: "e", docId: "d", text: "x", origin: "human", authorId: null }],
    ]);
  });

  it("numbers siblings in the given order", async () => {
    const { operations } = await run(
      reorderSiblings({ docId: "d", parentElementId: "p", orderedIds: ["c", "a"] }),
    );
    expect(operations).toEqual([
      ["updateElement", { id: "c", docId: "d", parentElementId: "p", sortOrder: 0 }],
      ["updateElement", { id: "a", docId: "d", parentElementId: "p", sortOrder: 1 }],
    ]);
  });

  // The first row leaves out origin and author and must reach the store with null for both; the
  // second keeps its own. Both receive the document id that is given once for the whole call.
  it("inserts elements, with null for an origin or author that is not given", async () => {
    const row = {
      parentElementId: null,
      sortOrder: 0,
      kind: "text",
      tag: null,
      attrs: {},
      text: "",
    };
    const args = Schema.decodeUnknownSync(InsertElementRowsArgs)({
      docId: "d",
      rows: [
        { id: "a", ...row },
        { id: "b", ...row, origin: "ai", authorId: "u" },
      ],
    });
    const { operations } = await run(insertElementRows(args));
    expect(operations).toEqual([
      ["upsertElement", { id: "a", docId: "d", ...row, origin: null, authorId: null }],
      ["upsertElement", { id: "b", docId: "d", ...row, origin: "ai", authorId: "u" }],
    ]);
    expect(() => Schema.decodeUnknownSync(InsertElementRowsArgs)({ docId: "d", rows: [] })).toThrow(
      "at least 1 item",
    );
  });

  it("opens a comment and resolves it", async () => {
    const given = { id: "c", docId: "d", elementId: "e", body: "?", createdAt: 1 };
    const opened = await run(createComment(Schema.decodeUnknownSync(CreateCommentArgs)(given)));
    // The author comes from the default of the schema, while the null target and the open status
    // are added by `createComment`.
    const open = { ...given, target: null, authorId: "human", status: "open", resolvedAt: null };
    expect(opened.operations).toEqual([["insertComment", open]]);
    const resolved = await run(resolveComment({ commentId: "c", resolvedAt: 2 }));
    expect(resolved.operations).toEqual([
      ["updateComment", { id: "c", status: "resolved", resolvedAt: 2 }],
    ]);
  });

  // The second of three deletions fails, so two operations are recorded and c is never tried. The
  // error names the failed operation and keeps the original cause.
  it("stops at the first failure and reports it", async () => {
    const deletion = deleteElement({ docId: "d", subtreeIds: ["a", "b", "c"] });
    const { operations, result, cause } = await run(deletion, 2);
    expect(operations).toHaveLength(2);
    expect(result).toMatchObject({ left: { operation: "DeleteElement", cause } });
  });
});
