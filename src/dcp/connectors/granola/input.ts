/** The input form of Granola's sources, and which of its fields can be combined. */
import { Data, Effect, Schema } from "effect";
import { PositiveInteger } from "../../contract/fields.ts";
import {
  MAX_ROWS,
  cappedMaxRows,
  maxRowsField,
  optionalField,
  textField,
  trimmed,
} from "../frame/form-fields.ts";
import { parseIsoInstant } from "../frame/time.ts";
import { FolderId, NoteId } from "./records.ts";

/**
 * Also passed to the shared helpers for finding sources, building paths and decoding answers, so
 * their failures carry this tag too.
 */
export class GranolaError extends Data.TaggedError("GranolaError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

/**
 * The schema checks the id patterns and the range of `maxRows`. The dates are plain text at this
 * stage; `normalizeGranolaInput` checks them, together with the rules that involve several fields.
 */
export const granolaQueryInput = Schema.Struct({
  noteId: optionalField(NoteId, {
    title: "Note ID",
    description: "Fetch one note directly. Cannot be combined with folder or date filters.",
    widget: "text",
    placeholder: "not_1d3tmYTlCICgjy",
    order: 0,
    advanced: true,
  }),
  folderId: optionalField(FolderId, {
    title: "Folder ID",
    description: "Include notes in this folder and its child folders.",
    widget: "text",
    placeholder: "fol_4y6LduVdwSKC27",
    order: 1,
  }),
  createdAfter: textField({
    title: "Created after",
    description: "ISO date or date-time lower bound.",
    placeholder: "2026-01-01",
    order: 2,
    advanced: true,
  }),
  createdBefore: textField({
    title: "Created before",
    description: "ISO date or date-time upper bound.",
    placeholder: "2026-02-01",
    order: 3,
    advanced: true,
  }),
  updatedAfter: textField({
    title: "Updated after",
    description: "ISO date or date-time lower bound for note updates.",
    placeholder: "2026-01-01T00:00:00Z",
    order: 4,
    advanced: true,
  }),
  maxRows: maxRowsField(5, PositiveInteger.pipe(Schema.lessThanOrEqualTo(MAX_ROWS))),
}).annotations({ identifier: "granolaQueryInput" });

type Form = typeof granolaQueryInput.Type;
/**
 * Normalized inputs have all fields present, with an empty string for a filter that is not set.
 * Later code can therefore test a filter by truthiness.
 */
export type GranolaInput = Required<Form> & { readonly sourceKey: string };

/**
 * Dates are normalized first, because the later checks on order and combination use the cleaned
 * values. The first rule that is violated ends the effect with its message.
 */
export const normalizeGranolaInput = Effect.fnUntraced(function* (form: Form, sourceKey: string) {
  const { noteId = "", folderId = "" } = form;
  const createdAfter = yield* normalizeGranolaDateBound(form, "createdAfter");
  const createdBefore = yield* normalizeGranolaDateBound(form, "createdBefore");
  const updatedAfter = yield* normalizeGranolaDateBound(form, "updatedAfter");
  // Compares instants, not texts, since one bound may be a bare date and the other a date-time.
  // "2026-01-01" and "2026-01-01T00:00:00.000Z" differ as texts but are the same moment, and equal
  // bounds are refused.
  if (createdAfter && createdBefore && Date.parse(createdAfter) >= Date.parse(createdBefore)) {
    return yield* new GranolaError({ message: "createdAfter must be earlier than createdBefore." });
  }
  // Holds the first filter that is set, or an empty string; it is used only as a condition.
  const filtered = folderId || createdAfter || createdBefore || updatedAfter;
  if (noteId && filtered)
    return yield* new GranolaError({
      message: "noteId cannot be combined with folder or date filters.",
    });
  // Folders are listed without filters, so a filter is refused rather than silently ignored.
  if (sourceKey === "folders" && (noteId || filtered))
    return yield* new GranolaError({ message: "The folders source only accepts maxRows." });
  return {
    sourceKey,
    noteId,
    folderId,
    createdAfter,
    createdBefore,
    updatedAfter,
    maxRows: cappedMaxRows(form.maxRows),
  };
});

/** Leaves a date without a time as it is, and converts a date-time to UTC. */
function normalizeGranolaDateBound(
  form: Form,
  field: "createdAfter" | "createdBefore" | "updatedAfter",
): Effect.Effect<string, GranolaError> {
  const bound = trimmed(form[field]);
  // A blank field means that there is no bound, not that the date is invalid.
  if (bound === "") return Effect.succeed("");
  const instant = parseIsoInstant(bound);
  // The error is itself a failing effect, so it can be returned directly.
  if (instant === undefined)
    return new GranolaError({
      message: `Invalid ${field} value "${bound}". Use an ISO date or date-time.`,
    });
  // For example, "2026-01-01T05:00:00+05:00" becomes "2026-01-01T00:00:00.000Z", while
  // "2026-01-01" stays as typed. The test ignores case, so a lower-case `t` also marks a time.
  return Effect.succeed(/T/i.test(bound) ? new Date(instant).toISOString() : bound);
}
