/**
 * The seven changes to an element document. They write through an `ElementWriteStore`, and whoever
 * provides the store decides which tables change. If a change fails half way, only the surrounding
 * transaction can undo it.
 */
import { Context, Effect, Schema } from "effect";
import {
  ElementAttrsSchema,
  ElementOriginSchema,
  type ElementRow,
  ElementRowSchema,
} from "./element-records.ts";

/**
 * A partial row: the two ids say which element is meant, and only the fields to be changed need to
 * be present.
 */
export type ElementPatch = Pick<ElementRow, "id" | "docId"> & Partial<ElementRow>;

const richTextPosition = Schema.Struct({ blockElementId: Schema.String, offset: Schema.Number });
const quote = Schema.optional(Schema.String);

/** What a comment points at: a range of text, a point or an area. */
export const CommentTargetSchema = Schema.Union(
  Schema.Struct({
    kind: Schema.Literal("richtext-range"),
    containerElementId: Schema.String,
    start: richTextPosition,
    end: richTextPosition,
    text: Schema.String,
  }),
  Schema.Struct({
    kind: Schema.Literal("surface-point"),
    elementId: Schema.String,
    x: Schema.Number,
    y: Schema.Number,
    quote,
  }),
  Schema.Struct({
    kind: Schema.Literal("surface-area"),
    elementId: Schema.String,
    x: Schema.Number,
    y: Schema.Number,
    width: Schema.Number,
    height: Schema.Number,
    elementIds: Schema.optional(Schema.Array(Schema.String)),
    quote,
  }),
);
export type CommentTarget = typeof CommentTargetSchema.Type;

export interface ElementComment {
  readonly id: string;
  readonly docId: string;
  readonly elementId: string;
  readonly target: CommentTarget | null;
  readonly body: string;
  readonly authorId: string;
  readonly status: "open" | "resolved";
  readonly resolvedAt: number | null;
  readonly createdAt: number;
}
/**
 * Status and time travel together, so that a change of one cannot leave out the other.
 */
export type ElementCommentPatch = Pick<ElementComment, "id" | "status" | "resolvedAt">;

/**
 * The single list of operations and their inputs. `RawElementWrites` and `ElementWriteStore` are
 * both mapped from it, so a new entry here must be supplied by each provider and wired up in
 * `makeElementWriteStore`.
 */
interface RawOperationInputs {
  readonly updateElement: ElementPatch;
  readonly upsertElement: ElementRow;
  readonly deleteElement: Pick<ElementRow, "docId" | "id">;
  readonly insertComment: ElementComment;
  readonly updateComment: ElementCommentPatch;
}
/**
 * What a provider implements: plain promise functions. The value they resolve to is dropped.
 */
type RawElementWrites = {
  readonly [Name in keyof RawOperationInputs]: (
    input: RawOperationInputs[Name],
  ) => Promise<unknown>;
};

/**
 * The one error type of the store. `operation` tells which write failed, and `cause` holds
 * whatever was thrown or rejected.
 */
export class ElementWriteError extends Schema.TaggedError<ElementWriteError>()(
  "ElementWriteError",
  {
    operation: Schema.Literal(
      "UpdateElement",
      "UpsertElement",
      "DeleteElement",
      "InsertComment",
      "UpdateComment",
    ),
    cause: Schema.Defect,
  },
) {}

/**
 * The service that the changes below ask for. It has the same operations as the raw writes, but as
 * effects with a typed error.
 */
export class ElementWriteStore extends Context.Tag("kelto/ElementWriteStore")<
  ElementWriteStore,
  {
    readonly [Name in keyof RawOperationInputs]: (
      input: RawOperationInputs[Name],
    ) => Effect.Effect<void, ElementWriteError>;
  }
>() {}

/**
 * Wraps each raw function in an effect that writes only when it is run, fails with
 * `ElementWriteError` and has a tracing span named after the operation, such as
 * `elementWrite.UpdateElement`.
 */
export function makeElementWriteStore(raw: RawElementWrites): ElementWriteStore["Type"] {
  const operation =
    <Input>(name: ElementWriteError["operation"], write: (input: Input) => Promise<unknown>) =>
    (input: Input) =>
      Effect.tryPromise({
        // The call stands inside the function given to `tryPromise`, so an exception thrown before
        // a promise exists is caught just like a rejection.
        try: () => write(input),
        catch: (cause) => new ElementWriteError({ operation: name, cause }),
      }).pipe(Effect.asVoid, Effect.withSpan(`elementWrite.${name}`));
  // The raw functions are taken off their object and called without it, so they must not depend on
  // `this`.
  return {
    updateElement: operation("UpdateElement", raw.updateElement),
    upsertElement: operation("UpsertElement", raw.upsertElement),
    deleteElement: operation("DeleteElement", raw.deleteElement),
    insertComment: operation("InsertComment", raw.insertComment),
    updateComment: operation("UpdateComment", raw.updateComment),
  };
}

/** Callers may send an owner token, but no write uses it. */
const ownerToken = Schema.optional(Schema.String);

export const UpdateElementTextArgs = Schema.Struct({
  elementId: Schema.String,
  docId: Schema.String,
  text: Schema.String,
  ownerToken,
});
export const updateElementText = Effect.fn("elementWrite.updateElementText")(function* (
  args: typeof UpdateElementTextArgs.Type,
) {
  const store = yield* ElementWriteStore;
  const { elementId: id, docId, text } = args;
  // An edit of the text also claims the element for a human: the patch replaces the origin and
  // sets the author to null.
  yield* store.updateElement({ id, docId, text, origin: "human", authorId: null });
});

export const UpdateElementAttrsArgs = Schema.Struct({
  docId: Schema.String,
  elementId: Schema.String,
  attrs: ElementAttrsSchema,
  ownerToken,
});
export const updateElementAttrs = Effect.fn("elementWrite.updateElementAttrs")(function* (
  args: typeof UpdateElementAttrsArgs.Type,
) {
  const store = yield* ElementWriteStore;
  const { elementId: id, docId, attrs } = args;
  // `attrs` is handed over as given, with no merge into earlier attributes at this point. The
  // origin changes as it does for an edit of the text.
  yield* store.updateElement({ id, docId, attrs, origin: "human", authorId: null });
});

/**
 * The document id is given once for all rows and is therefore left out of the row fields. Origin
 * and author are loosened so that they may be missing, and an empty list of rows is refused.
 */
export const InsertElementRowsArgs = Schema.Struct({
  docId: Schema.String,
  rows: Schema.Array(
    Schema.Struct({
      ...ElementRowSchema.omit("docId", "origin", "authorId").fields,
      origin: Schema.optional(Schema.NullOr(ElementOriginSchema)),
      authorId: Schema.optional(Schema.NullOr(Schema.String)),
    }),
  ).pipe(Schema.minItems(1)),
  ownerToken,
});
export const insertElementRows = Effect.fn("elementWrite.insertElementRows")(function* ({
  docId,
  rows,
}: typeof InsertElementRowsArgs.Type) {
  const store = yield* ElementWriteStore;
  // The rows are written one after the other in the given order, and the first failure ends the
  // loop.
  for (const row of rows) {
    const { origin = null, authorId = null } = row;
    // The spread comes first so that the document id and the filled-in nulls win over what the row
    // holds.
    yield* store.upsertElement({ ...row, docId, origin, authorId });
  }
});

export const DeleteElementArgs = Schema.Struct({
  docId: Schema.String,
  elementId: Schema.String,
  /** The ids of the element and of all its descendants. */
  subtreeIds: Schema.Array(Schema.String).pipe(Schema.minItems(1)),
  ownerToken,
});
/**
 * Deletes exactly the listed ids and looks up no descendants, so the caller has to collect the
 * whole subtree beforehand.
 */
export const deleteElement = Effect.fn("elementWrite.deleteElement")(function* ({
  docId,
  subtreeIds,
}: Pick<typeof DeleteElementArgs.Type, "docId" | "subtreeIds">) {
  const store = yield* ElementWriteStore;
  for (const id of subtreeIds) {
    yield* store.deleteElement({ docId, id });
  }
});

export const ReorderSiblingsArgs = Schema.Struct({
  docId: Schema.String,
  /** Null if the siblings have no parent element. */
  parentElementId: Schema.NullOr(Schema.String),
  orderedIds: Schema.Array(Schema.String).pipe(Schema.minItems(1)),
  ownerToken,
});
/**
 * Does not check that the list is complete; `validateSiblingReorder` has that rule. A sibling left
 * out would get no new number and could share one with a listed element.
 */
export const reorderSiblings = Effect.fn("elementWrite.reorderSiblings")(function* ({
  docId,
  parentElementId,
  orderedIds,
}: typeof ReorderSiblingsArgs.Type) {
  const store = yield* ElementWriteStore;
  // The position in the list becomes the sort order, counted from 0: [c, a] gives c the 0 and a
  // the 1. The parent is written as well, but origin and author stay out of the patch.
  for (const [sortOrder, id] of orderedIds.entries()) {
    yield* store.updateElement({ id, docId, parentElementId, sortOrder });
  }
});

/**
 * A missing author becomes "human" while decoding. A missing target stays undefined here and
 * becomes null in `createComment`.
 */
export const CreateCommentArgs = Schema.Struct({
  id: Schema.String,
  docId: Schema.String,
  elementId: Schema.String,
  target: Schema.optional(Schema.NullOr(CommentTargetSchema)),
  body: Schema.String,
  authorId: Schema.optionalWith(Schema.String, { default: () => "human" }),
  createdAt: Schema.Number,
  ownerToken,
});
export const createComment = Effect.fn("elementWrite.createComment")(function* (
  args: typeof CreateCommentArgs.Type,
) {
  const store = yield* ElementWriteStore;
  const { id, docId, elementId, target = null, body, authorId, createdAt } = args;
  // The fields are picked by name, which keeps the owner token out of the stored comment.
  const comment = { id, docId, elementId, target, body, authorId, createdAt };
  yield* store.insertComment({ ...comment, status: "open", resolvedAt: null });
});

export const ResolveCommentArgs = Schema.Struct({
  commentId: Schema.String,
  docId: Schema.String,
  resolvedAt: Schema.Number,
  ownerToken,
});
export const resolveComment = Effect.fn("elementWrite.resolveComment")(function* ({
  commentId,
  resolvedAt,
}: Pick<typeof ResolveCommentArgs.Type, "commentId" | "resolvedAt">) {
  const store = yield* ElementWriteStore;
  // The current status is not read first, so resolving a comment again sends the new time to the
  // store. The comment is found by its id alone.
  yield* store.updateComment({ id: commentId, status: "resolved", resolvedAt });
});
