/** The input form of Confluence's sources. Each source uses some of the fields. */
import { Effect, Schema } from "effect";
import {
  cappedMaxRows,
  commaList,
  maxRowsField,
  optionalField,
  textField,
  trimmed,
  undecodedInput,
} from "../frame/form-fields.ts";

/**
 * Defines one form for all Confluence sources and turns what was entered into the input that the
 * connector's other steps share. Comma-separated texts become lists and single texts are trimmed.
 * Fields that the chosen source does not use are blanked, so a value left over from another source
 * cannot change the query, the rendered line or the fingerprint.
 */
export const confluenceQueryInput = Schema.Struct({
  ids: textField({
    title: "Content IDs",
    description:
      "Optional comma-separated IDs. Supported by spaces, pages, blog posts, and labels.",
    placeholder: "12345, 67890",
    order: 0,
    advanced: true,
  }),
  spaceIds: textField({
    title: "Space IDs",
    description: "Optional comma-separated space IDs for pages and blog posts.",
    placeholder: "12345, 67890",
    order: 1,
  }),
  statuses: textField({
    title: "Statuses",
    description: "Optional comma-separated content statuses, for example current, archived, draft.",
    placeholder: "current, archived",
    order: 2,
    advanced: true,
  }),
  title: textField({
    title: "Title",
    description: "Optional exact title filter for pages and blog posts.",
    placeholder: "Product requirements",
    order: 3,
    advanced: true,
  }),
  subtype: textField({
    title: "Page subtype",
    description: "Optional page subtype, such as page or live.",
    placeholder: "page",
    order: 4,
    advanced: true,
  }),
  labelPrefixes: textField({
    title: "Label prefixes",
    description: "Optional comma-separated prefixes for the labels source.",
    placeholder: "global, my",
    order: 5,
    advanced: true,
  }),
  bodyFormat: optionalField(Schema.Literal("storage", "atlas_doc_format", "none"), {
    title: "Body format",
    description:
      "Body representation for pages, blog posts, and comments. Choose none to omit bodies.",
    widget: "select",
    order: 6,
  }),
  maxRows: maxRowsField(7),
}).annotations({ identifier: "confluenceQueryInput" });

type Form = typeof confluenceQueryInput.Type;
/**
 * Typing a source's `usedFields` with these keys makes a misspelled field name a compile error.
 */
export type ConfluenceField = keyof Form;
/**
 * Derived from the normalizer's result, so a field added there appears in this type without a
 * second edit.
 */
export type ConfluenceInput = Effect.Effect.Success<ReturnType<typeof normalizeConfluenceInput>>;

export const normalizeConfluenceInput = Effect.fnUntraced(function* (
  input: unknown,
  sourceKey: string,
  usedFields: readonly ConfluenceField[],
) {
  const raw = yield* undecodedInput(confluenceQueryInput, input);
  // For the source `pages`, an entered labelPrefixes `my` is read as undefined and ends up as an
  // empty list.
  const given = <Field extends ConfluenceField>(field: Field) =>
    usedFields.includes(field) ? raw[field] : undefined;
  // The ids ` 7, ,7,9 ` become 7, 7 and 9: blanks go, duplicates stay. An unset body format means
  // `storage` where the source has bodies and `none` elsewhere. maxRows skips the `usedFields`
  // check because it applies to every source.
  return {
    sourceKey,
    ids: commaList(given("ids")),
    spaceIds: commaList(given("spaceIds")),
    statuses: commaList(given("statuses")),
    title: trimmed(given("title")),
    subtype: trimmed(given("subtype")),
    labelPrefixes: commaList(given("labelPrefixes")),
    bodyFormat: usedFields.includes("bodyFormat") ? (raw.bodyFormat ?? "storage") : "none",
    maxRows: cappedMaxRows(raw.maxRows),
  };
});
