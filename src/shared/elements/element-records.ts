/**
 * The records of an element document, which is the body of an artifact: a tree of tags, text runs
 * and named components. Attributes may hold literal values, bindings, actions and further elements.
 */
import { Schema } from "effect";
import { JsonObject, JsonValue } from "../../base/json-value.ts";

/** A record that refuses undeclared keys and reports all issues, also inside another record. */
export const strictStruct = <Fields extends Schema.Struct.Fields>(fields: Fields) =>
  Schema.Struct(fields).annotations({
    parseOptions: { errors: "all", onExcessProperty: "error" },
  });

export const ElementKindSchema = Schema.Literal("element", "text", "component");
export type ElementKind = typeof ElementKindSchema.Type;

export const ElementOriginSchema = Schema.Literal("human", "ai");

/**
 * Maps attribute names to values. Some names have a special meaning: `__visible` (a boolean or a
 * binding), `__actions` and, on a Tabs component, `__tabsValues`.
 */
export const ElementAttrsSchema = JsonObject;
export type ElementAttrs = typeof ElementAttrsSchema.Type;

export interface ElementNode {
  readonly id: string;
  readonly kind: ElementKind;
  /** The name of the tag or of the component. */
  readonly tag?: string | undefined;
  readonly attrs?: ElementAttrs | undefined;
  readonly text?: string | undefined;
  readonly children?: readonly ElementNode[] | undefined;
  readonly origin?: typeof ElementOriginSchema.Type | undefined;
  readonly authorId?: string | undefined;
}

export const ElementNodeSchema: Schema.Schema<ElementNode> = strictStruct({
  id: Schema.String,
  kind: ElementKindSchema,
  tag: Schema.optional(Schema.String),
  attrs: Schema.optional(ElementAttrsSchema),
  text: Schema.optional(Schema.String),
  children: Schema.optional(Schema.Array(Schema.suspend(() => ElementNodeSchema))),
  origin: Schema.optional(ElementOriginSchema),
  authorId: Schema.optional(Schema.String),
});

/** @public */
export const ElementDocumentSchema = Schema.Struct({ root: ElementNodeSchema });

/** An element as it is stored. */
export const ElementRowSchema = Schema.Struct({
  id: Schema.String,
  docId: Schema.String,
  /** Null for the root. */
  parentElementId: Schema.NullOr(Schema.String),
  sortOrder: Schema.Number,
  kind: ElementKindSchema,
  tag: Schema.NullOr(Schema.String),
  attrs: ElementAttrsSchema,
  text: Schema.NullOr(Schema.String),
  origin: Schema.NullOr(ElementOriginSchema),
  authorId: Schema.NullOr(Schema.String),
});
export type ElementRow = typeof ElementRowSchema.Type;

export const ElementNumberFormat = Schema.Literal(
  "localeNumber",
  "compactNumber",
  "fixed1",
  "fixed2",
  "fixed3",
  "fixed4",
  "fixed1to2",
  "signedFixed1",
  "signedFixed2",
  "int",
  "signedInt",
  "decimal",
  "signedDecimal",
  "number",
  "percent",
  "percent1",
  "signedPercent1",
  "percent2",
  "currency",
  "currency1",
  "currency3",
  "currency4",
  "currency0",
  "currency0Grouped",
  "signedCurrency0",
  "currencyCompact",
  "dateIsoUtc",
  "dateShortUtc",
  "dateTimeUtc",
  "msDateTimeUtc",
);

const fallback = Schema.optional(JsonValue);
const display = {
  format: Schema.optional(ElementNumberFormat),
  template: Schema.optional(Schema.String),
  lookup: Schema.optional(JsonObject),
  fallback,
};

/** Where an attribute gets its value from. */
export const ElementBindingSchema = Schema.Union(
  strictStruct({ kind: Schema.Literal("param"), param: Schema.String, ...display }),
  strictStruct({
    kind: Schema.Literal("params"),
    params: Schema.Array(Schema.String),
    lookup: JsonObject,
    fallback,
  }),
  strictStruct({
    kind: Schema.Literal("tabsActive"),
    tabsId: Schema.String,
    lookup: JsonObject,
  }),
  strictStruct({
    kind: Schema.Literal("nodeField"),
    nodeId: Schema.String,
    field: Schema.String,
    row: Schema.optional(Schema.Number),
    ...display,
  }),
  strictStruct({
    kind: Schema.Literal("nodeTemplate"),
    nodeId: Schema.String,
    template: Schema.String,
    requireField: Schema.String,
    row: Schema.optional(Schema.Number),
    fallback,
  }),
  strictStruct({
    kind: Schema.Literal("nodeRows"),
    nodeId: Schema.String,
    where: Schema.optional(
      Schema.Record({
        key: Schema.String,
        value: Schema.Union(Schema.String, Schema.Number, Schema.Boolean),
      }),
    ),
    columns: Schema.optional(
      Schema.Array(strictStruct({ name: Schema.String, field: Schema.String, ...display })),
    ),
  }),
);

/** An attribute value that is computed from a binding. */
export const BoundValueSchema = strictStruct({ __bind: ElementBindingSchema });

/** An attribute value that is an element. */
export const EmbeddedElementSchema = strictStruct({ __element: ElementNodeSchema });

const action = Schema.optional(
  strictStruct({
    kind: Schema.Literal("setParameters"),
    /**
     * Maps parameters to their new values. `{__eventValue: true}` stands for the value of the
     * event.
     */
    patch: JsonObject,
  }),
);
export const ElementActionsSchema = strictStruct({ onClick: action, onValueChange: action });
