/**
 * The seven mutators that change element documents and their comments in the tables of
 * `app-runtime-schema.ts`. They check neither permissions nor the document.
 */
import {
  type ReadonlyJSONObject,
  defineMutatorWithType,
  defineMutatorsWithType,
} from "@rocicorp/zero";
import { Context, Effect, Layer, type Schema } from "effect";
import { runPromise } from "../../base/run-promise.ts";
import {
  CreateCommentArgs,
  DeleteElementArgs,
  type ElementWriteError,
  ElementWriteStore,
  InsertElementRowsArgs,
  ReorderSiblingsArgs,
  ResolveCommentArgs,
  UpdateElementAttrsArgs,
  UpdateElementTextArgs,
  createComment,
  deleteElement,
  insertElementRows,
  makeElementWriteStore,
  reorderSiblings,
  resolveComment,
  updateElementAttrs,
  updateElementText,
} from "../../shared/elements/element-writes.ts";
import { argumentsOf } from "../framework/define-mutator.ts";
import type { AppRuntimeSchema } from "./app-runtime-schema.ts";

/**
 * Pairs each argument schema with the shared write that takes its decoded form. The writes are the
 * same functions that the product's synced tables use; what differs is the store beneath them.
 */
export const appRuntimeMutators = defineMutatorsWithType<AppRuntimeSchema>()({
  elements: {
    updateElementText: runtimeMutator(UpdateElementTextArgs, updateElementText),
    deleteElement: runtimeMutator(DeleteElementArgs, deleteElement),
    insertElementRows: runtimeMutator(InsertElementRowsArgs, insertElementRows),
    reorderSiblings: runtimeMutator(ReorderSiblingsArgs, reorderSiblings),
    updateElementAttrs: runtimeMutator(UpdateElementAttrsArgs, updateElementAttrs),
  },
  comments: {
    createComment: runtimeMutator(CreateCommentArgs, createComment),
    resolveComment: runtimeMutator(ResolveCommentArgs, resolveComment),
  },
});

/**
 * Lets an Effect program ask for these mutators as a service, so that another set of the same type
 * can be provided in their place.
 */
export class KAppZeroMutators extends Context.Tag("@k/runtime/KAppZeroMutators")<
  KAppZeroMutators,
  typeof appRuntimeMutators
>() {}

export const layer = Layer.succeed(KAppZeroMutators, appRuntimeMutators);

/**
 * Builds a mutator from an argument schema and a write. `NoInfer` makes the schema alone decide
 * `Args`, so a write that expects other arguments is a type error.
 */
function runtimeMutator<Args extends ReadonlyJSONObject, Input extends ReadonlyJSONObject>(
  record: Schema.Schema<Args, Input>,
  write: (args: NoInfer<Args>) => Effect.Effect<void, ElementWriteError, ElementWriteStore>,
) {
  return defineMutatorWithType<AppRuntimeSchema>()(argumentsOf(record), ({ tx, args }) => {
    const { elements, comments } = tx.mutate;
    // Made anew for each call, because its functions are bound to the tables of this one
    // transaction.
    const store = makeElementWriteStore({
      updateElement: (patch) => elements.update(patch),
      upsertElement: (row) => elements.upsert(row),
      deleteElement: (key) => elements.delete(key),
      // The comment is stored as the write hands it over: no field is replaced or added here,
      // unlike in the product's own store.
      insertComment: (comment) => comments.insert({ ...comment }),
      updateComment: (patch) => comments.update(patch),
    });
    // The returned promise covers the whole write, so the transaction stays open until the last
    // table operation is done.
    return runPromise(Effect.provideService(write(args), ElementWriteStore, store));
  });
}
