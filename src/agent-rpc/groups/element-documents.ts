/**
 * The operations on artifacts that are element documents: trees which an agent edits element by
 * element. An input with an unknown key is refused as a whole, and every problem in it is reported.
 */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { JsonValue } from "../../base/json-value.ts";
import { AgentCallError } from "../errors.ts";
import { SavedResult, VersionState } from "../records/analysis-graph.ts";
import { absent, AgentId, AnyJson, list, mapOf, nullable, optional } from "../records/fields.ts";

/** Refuses unknown keys and reports all problems, in all nested records too. */
const strict = { parseOptions: { onExcessProperty: "error", errors: "all" } } as const;

/**
 * These maps occur in the input tree, in the flat row and in the `UpdateKAppElement` payload, so a
 * narrower value type here narrows all three at once.
 */
export const ElementAttributes = mapOf(JsonValue);
export type ElementAttributes = typeof ElementAttributes.Type;

/**
 * A closed set: any other string fails decoding. Kind is not tied to the other fields here, so a
 * row of kind "text" with a null `text` still decodes, and a handler has to check such pairs
 * itself.
 */
export const ElementKind = Schema.Literal("element", "text", "component");
export type ElementKind = typeof ElementKind.Type;

/** A subtree to insert. */
export interface ElementTreeInput {
  /**
   * Can be left out, whereas `ElementRowRecord` requires an id. `AppendKAppElements` answers with
   * a list of strings, `inserted`, rather than with the tree it was given.
   */
  readonly id?: string;
  readonly kind?: ElementKind;
  /**
   * A missing key and an explicit null are both accepted here. The flat row accepts only a string
   * or null and needs the key, so code that turns a tree into rows must map a missing tag to null.
   */
  readonly tag?: string | null;
  readonly attrs?: ElementAttributes;
  /**
   * As with `tag`, a missing key and null are both valid input, while a row must carry the key.
   */
  readonly text?: string | null;
  /**
   * Input nodes have no `sortOrder` and no parent id: nesting gives the parent, and position in
   * this list is the only order they express. The schema sets no limit on depth.
   */
  readonly children?: readonly ElementTreeInput[];
}
/**
 * The explicit type is required because the constant refers to itself, which TypeScript cannot
 * infer. `Schema.suspend` delays that reference until a value is decoded; a direct one would read
 * the constant before it is initialised and throw. As the annotation names one type for both the
 * decoded and the encoded side, a field with a default or another transformation would not fit,
 * and the interface above must change together with these fields. As an example of the strict
 * options, `{ kind: "node", txt: "a" }` is refused with two problems: the unknown kind and the
 * unknown key `txt`.
 */
export const ElementTreeInput: Schema.Schema<ElementTreeInput> = Schema.Struct({
  id: Schema.optionalWith(Schema.String, absent),
  kind: Schema.optionalWith(ElementKind, absent),
  tag: Schema.optionalWith(nullable(Schema.String), absent),
  attrs: Schema.optionalWith(ElementAttributes, absent),
  text: Schema.optionalWith(nullable(Schema.String), absent),
  children: Schema.optionalWith(
    list(Schema.suspend((): Schema.Schema<ElementTreeInput> => ElementTreeInput)),
    absent,
  ),
}).annotations({ identifier: "ElementTreeInput", ...strict });

/** One element as a flat row. A top-level element has no parent. */
export const ElementRowRecord = Schema.Struct({
  id: Schema.String,
  parentElementId: nullable(Schema.String),
  sortOrder: Schema.JsonNumber,
  kind: ElementKind,
  tag: nullable(Schema.String),
  attrs: ElementAttributes,
  text: nullable(Schema.String),
}).annotations(strict);
export type ElementRowRecord = typeof ElementRowRecord.Type;

/**
 * The single key selects the operation. With the strict options, `{ upsert: row, delete: "a" }`
 * matches no member and is refused; without them the first matching member would win and the other
 * key would be dropped silently. An upsert needs the complete row, since none of its fields is
 * optional, so a partial change belongs in `UpdateKAppElement`. A reorder also names the parent,
 * with null for the top level, so it can express a move between parents. `sortOrder` is any finite
 * number: 1.5 is accepted between 1 and 2, NaN is not.
 */
export const ElementOperation = Schema.Union(
  Schema.Struct({ upsert: ElementRowRecord }),
  /** The id of the element to delete. */
  Schema.Struct({ delete: Schema.String }),
  Schema.Struct({
    reorder: Schema.Struct({
      id: Schema.String,
      parentElementId: nullable(Schema.String),
      sortOrder: Schema.JsonNumber,
    }),
  }),
).annotations(strict);
export type ElementOperation = typeof ElementOperation.Type;

/**
 * The result of `CreateKAppDoc`. `artifactId` is a plain string here, but the calls that take one
 * accept only a UUID, so the value returned has to be a UUID for the caller to go on editing.
 * `title` can be missing here, whereas `ElementDocumentRecord` requires it.
 */
export const ElementDocumentRef = Schema.Struct({
  artifactId: Schema.String,
  versionId: Schema.String,
  elementDocId: Schema.String,
  status: VersionState,
  title: optional(Schema.String),
});
export type ElementDocumentRef = typeof ElementDocumentRef.Type;

/**
 * All the keys are required, so a reference without flows or saved results is expressed by empty
 * lists and not by leaving the keys out. The visualization and its version are identified
 * separately, and both ids are needed to name the exact version.
 */
export const ElementVisualizationReference = Schema.Struct({
  visualizationId: Schema.String,
  visualizationVersionId: Schema.String,
  name: Schema.String,
  sourceFlowIds: list(Schema.String),
  savedResults: list(SavedResult),
});
export type ElementVisualizationReference = typeof ElementVisualizationReference.Type;

/**
 * `document` is declared as plain JSON and is not checked against `ElementRowRecord` or
 * `ElementTreeInput`, so a reader must not rely on its shape after decoding. The last four fields
 * can be missing, which a reader should keep apart from an empty list. `savedResults` occurs on
 * two levels: here for the document and inside each visualization reference. A null `description`
 * must be sent as null, because its key is required.
 */
export const ElementDocumentRecord = Schema.Struct({
  artifactId: Schema.String,
  versionId: Schema.String,
  elementDocId: Schema.String,
  title: Schema.String,
  description: nullable(Schema.String),
  status: VersionState,
  document: AnyJson,
  visualizationReferences: optional(list(ElementVisualizationReference)),
  boundNodeIds: optional(list(Schema.String)),
  savedResults: optional(list(SavedResult)),
  resultScope: optional(Schema.Literal("default_snapshot", "bindings_or_latest_saved")),
});
export type ElementDocumentRecord = typeof ElementDocumentRecord.Type;

/**
 * `status` is an open string, unlike the `VersionState` of a document, so code that switches on it
 * needs a branch for unknown values. The times are strings that are not parsed or checked as dates
 * here. `target` and `resolvedAt` can be null, but their keys must be present. No rule links
 * `status` to `resolvedAt`, so neither can be derived from the other at this level.
 */
export const ElementComment = Schema.Struct({
  id: Schema.String,
  elementId: Schema.String,
  target: nullable(AnyJson),
  body: Schema.String,
  authorId: Schema.String,
  status: Schema.String,
  createdAt: Schema.String,
  resolvedAt: nullable(Schema.String),
});
export type ElementComment = typeof ElementComment.Type;

/**
 * A comment names only its element. The artifact and the document it belongs to stand once on this
 * wrapper, so code that passes single comments on must carry those ids along.
 */
export const ElementDocumentComments = Schema.Struct({
  artifactId: Schema.String,
  elementDocId: Schema.String,
  comments: list(ElementComment),
});
export type ElementDocumentComments = typeof ElementDocumentComments.Type;

/**
 * `CreateKAppDoc` comes first, as the other calls need the `artifactId` it returns. The three
 * `minItems(1)` checks refuse an empty edit before a handler runs: `ops: []` fails, `ops: [{
 * delete: "a" }]` passes. In `AppendKAppElements` and `ReorderKAppElements` the parent key is
 * required, and null means the top level. In `UpdateKAppElement` it can also be missing, so a
 * handler must tell a missing parent from null or it would confuse an untouched parent with a move
 * to the top. `text` there can be missing but not null. The two reads take no `agentId`.
 */
export const AgentElementDocumentRpcGroup = RpcGroup.make(
  Rpc.make("CreateKAppDoc", {
    payload: { agentId: AgentId, title: Schema.String, description: optional(Schema.String) },
    success: ElementDocumentRef,
    error: AgentCallError,
  }),
  Rpc.make("AppendKAppElements", {
    payload: {
      agentId: AgentId,
      artifactId: Schema.UUID,
      parentElementId: nullable(Schema.String),
      elements: list(ElementTreeInput).pipe(Schema.minItems(1)),
    },
    success: Schema.Struct({ inserted: list(Schema.String) }),
    error: AgentCallError,
  }),
  Rpc.make("UpdateKAppElement", {
    payload: {
      agentId: AgentId,
      artifactId: Schema.UUID,
      elementId: Schema.String,
      text: optional(Schema.String),
      attrs: optional(ElementAttributes),
      parentElementId: optional(nullable(Schema.String)),
    },
    success: Schema.Struct({ elementId: Schema.String }),
    error: AgentCallError,
  }),
  Rpc.make("DeleteKAppElement", {
    payload: { agentId: AgentId, artifactId: Schema.UUID, elementId: Schema.String },
    success: Schema.Struct({ elementId: Schema.String, deleted: Schema.JsonNumber }),
    error: AgentCallError,
  }),
  Rpc.make("ReorderKAppElements", {
    payload: {
      agentId: AgentId,
      artifactId: Schema.UUID,
      parentElementId: nullable(Schema.String),
      orderedIds: list(Schema.String).pipe(Schema.minItems(1)),
    },
    success: Schema.Struct({ count: Schema.JsonNumber }),
    error: AgentCallError,
  }),
  Rpc.make("BatchKAppElementOps", {
    payload: {
      agentId: AgentId,
      artifactId: Schema.UUID,
      ops: list(ElementOperation).pipe(Schema.minItems(1)),
    },
    success: Schema.Struct({ applied: Schema.JsonNumber }),
    error: AgentCallError,
  }),
  Rpc.make("GetKAppDocument", {
    payload: { artifactId: Schema.UUID },
    success: ElementDocumentRecord,
    error: AgentCallError,
  }),
  Rpc.make("GetKAppComments", {
    payload: { artifactId: Schema.UUID },
    success: ElementDocumentComments,
    error: AgentCallError,
  }),
);
