/**
 * The seven mutators that change element documents and their comments in the synced tables. Each
 * checks the user's permission. The server also checks the document, and records who has edited it.
 */
import type { ReadonlyJSONObject } from "@rocicorp/zero";
import { Context, Effect, type Schema } from "effect";
import {
  ArtifactElementDocIntegrityError,
  requireServerDocIntegrity,
} from "../../shared/elements/doc-integrity.ts";
import {
  CreateCommentArgs,
  DeleteElementArgs,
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
  type ElementWriteError,
} from "../../shared/elements/element-writes.ts";
import {
  type MutatorContext,
  type MutatorTx,
  type ZeroMutatorEnvironment,
} from "../../shared/mutator-environment.ts";
import { defineMutator } from "../framework/define-mutator.ts";
import { permissionGatedMutator, tryServerStep } from "../framework/effectful-bodies.ts";
import { hasRow } from "../framework/statements.ts";
import { markDocEdited } from "./activity-mark.ts";

/**
 * Each entry joins an argument schema, a shared write and what the server does around it. The ids
 * given to `requireServerDocIntegrity` are those of existing elements that the write refers to, so
 * a new mutator has to list every element it touches.
 */
export const artifactElementMutators = {
  updateElementText: elementMutator("updateElementText", UpdateElementTextArgs, updateElementText, {
    check: ({ docId, elementId }, ctx) => requireServerDocIntegrity(ctx, docId, [elementId]),
    isEdit: true,
  }),
  insertElementRows: elementMutator("insertElementRows", InsertElementRowsArgs, insertElementRows, {
    // The list is empty because the call brings new rows: their ids need not exist in the document
    // yet.
    check: ({ docId }, ctx) => requireServerDocIntegrity(ctx, docId, []),
    isEdit: true,
  }),
  deleteElement: elementMutator("deleteElement", DeleteElementArgs, deleteElement, {
    // The ids to delete come from the caller, so they must at least include the element itself.
    // Deleting "a" with `subtreeIds` of "b" and "c" fails with INVALID_SUBTREE, before the
    // document is looked at. The error is returned and not thrown, since a tagged error is itself
    // an effect that fails.
    check: ({ docId, elementId, subtreeIds }, ctx) =>
      subtreeIds.includes(elementId)
        ? requireServerDocIntegrity(ctx, docId, subtreeIds)
        : new ArtifactElementDocIntegrityError({ code: "INVALID_SUBTREE", docId }),
    isEdit: true,
  }),
  reorderSiblings: elementMutator("reorderSiblings", ReorderSiblingsArgs, reorderSiblings, {
    // All siblings are checked, not just the one that moved, because the write is given the whole
    // order.
    check: ({ docId, orderedIds }, ctx) => requireServerDocIntegrity(ctx, docId, orderedIds),
    isEdit: true,
  }),
  updateElementAttrs: elementMutator(
    "updateElementAttrs",
    UpdateElementAttrsArgs,
    updateElementAttrs,
    {
      check: ({ docId, elementId }, ctx) => requireServerDocIntegrity(ctx, docId, [elementId]),
      isEdit: true,
    },
  ),
  createComment: elementMutator("createComment", CreateCommentArgs, createComment, {
    // The commented element must exist, but a comment leaves the document's content alone and so
    // does not count as an edit.
    check: ({ docId, elementId }, ctx) => requireServerDocIntegrity(ctx, docId, [elementId]),
    isEdit: false,
  }),
  resolveComment: elementMutator("resolveComment", ResolveCommentArgs, resolveComment, {
    // Checks the document first and then the comment. The second check does not run if the first
    // fails.
    check: ({ docId, commentId }, ctx) =>
      Effect.andThen(
        requireServerDocIntegrity(ctx, docId, []),
        requireCommentOfDoc(docId, commentId),
      ),
    isEdit: false,
  }),
};
export type ArtifactElementMutators = typeof artifactElementMutators;

/** The element mutators from which the server's registry is built: by default the seven above. */
export class ZeroArtifactElementMutators extends Context.Reference<ZeroArtifactElementMutators>()(
  "zero-mutators/ZeroArtifactElementMutators",
  { defaultValue: (): ArtifactElementMutators => artifactElementMutators },
) {}

/**
 * Wraps a shared write for the synced tables: permission first, then the server's check, the
 * write, and the mark of the edit. A client does just the permission step and the write, so its
 * result appears at once and the server has the final word.
 */
function elementMutator<
  Args extends ReadonlyJSONObject & { readonly docId: string },
  Input extends ReadonlyJSONObject,
>(
  operation: string,
  record: Schema.Schema<Args, Input>,
  write: (args: NoInfer<Args>) => Effect.Effect<void, ElementWriteError, ElementWriteStore>,
  onServer: {
    /**
     * The result is ignored. A check refuses by failing, which ends the generator before the
     * write.
     */
    readonly check: (
      args: Args,
      ctx: MutatorContext,
    ) => Effect.Effect<unknown, Error, ZeroMutatorEnvironment>;
    /** Whether the write edits the document. A comment does not. */
    readonly isEdit: boolean;
  },
) {
  return defineMutator(
    record,
    permissionGatedMutator(
      "org:product:write",
      `zero-mutators.artifactElements.${operation}`,
      ({ tx, args, ctx }) =>
        Effect.gen(function* () {
          // Must come before the write, which does not itself verify that the ids belong to the
          // document.
          if (tx.location === "server") {
            yield* onServer.check(args, ctx);
          }
          yield* Effect.provideService(write(args), ElementWriteStore, syncedStore(tx, ctx));
          // Comes after the write, so that a write that fails leaves no mark. `markDocEdited`
          // needs a server transaction, hence the test of the location.
          if (tx.location === "server" && onServer.isEdit) {
            yield* markDocEdited(ctx, args.docId);
          }
        }),
    ),
  );
}

/**
 * Maps the store's operations to the synced tables. Inserted and upserted rows get the
 * organization from the context, placed after the spread so that it wins over a value in the row.
 * Updates and deletes pass on the patch or key unchanged, and so rely on the check that ran
 * before.
 */
function syncedStore({ mutate }: MutatorTx, { orgId: organizationId, userId }: MutatorContext) {
  return makeElementWriteStore({
    updateElement: (patch) => mutate.artifactElements.update(patch),
    upsertElement: (row) => mutate.artifactElements.upsert({ ...row, organizationId }),
    deleteElement: (key) => mutate.artifactElements.delete(key),
    // The caller chooses neither the author nor the time of a comment.
    insertComment: ({ createdAt: _createdAt, ...comment }) =>
      mutate.artifactElementComments.insert({ ...comment, authorId: userId, organizationId }),
    updateComment: (patch) => mutate.artifactElementComments.update(patch),
  });
}

/**
 * The write finds the comment by its id alone, so this checks that the comment belongs to the
 * document that was checked.
 */
function requireCommentOfDoc(docId: string, commentId: string) {
  // A comment that does not exist, or belongs to another document or organization, yields no row.
  // `filterOrFail` turns that false into the failure ELEMENT_NOT_FOUND, while a failed query keeps
  // its own error.
  return tryServerStep("Failed to read the comment", (tx, { orgId }) =>
    hasRow(
      tx,
      `select 1 from artifact_element_comments
       where id = $1 and doc_id = $2 and organization_id = $3`,
      [commentId, docId, orgId],
    ),
  ).pipe(
    Effect.filterOrFail(
      Boolean,
      () => new ArtifactElementDocIntegrityError({ code: "ELEMENT_NOT_FOUND", docId }),
    ),
  );
}
