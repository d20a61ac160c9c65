/**
 * The options of a `prebakedTransform`, a node that does one ready-made step, such as a pivot. The
 * step runs in the product's cloud. Here it is checked, stored in the node's spec and hashed into
 * the node's identity.
 */
import { Schema } from "effect";
import { JsonObject } from "../../base/json-value.ts";

/**
 * The field may be missing, and no default is added for it.
 */
const text = Schema.optional(Schema.String);
const defaultText = (value: string) => Schema.optionalWith(Schema.String, { default: () => value });
/**
 * A missing flag is decoded as an explicit false, so leaving it out and writing false give the
 * same decoded options.
 */
const offByDefault = Schema.optionalWith(Schema.Boolean, { default: () => false });
/**
 * Accepts whole numbers above zero, so 0, -1 and 2.5 are refused. The argument is the default for
 * a missing value, not a limit.
 */
const positiveInteger = (value: number) =>
  Schema.optionalWith(Schema.Int.pipe(Schema.positive()), { default: () => value });

/** Drops all options when it decodes a step. */
const NoOptions = Schema.transform(JsonObject, Schema.typeSchema(JsonObject), {
  strict: true,
  // The input must still be a JSON object, but its content is ignored: { extra: 1 } becomes {}.
  decode: () => ({}),
  encode: (options) => options,
});

/**
 * The literal in type tells the members apart, so an unknown type matches none of them and
 * decoding fails. The function step is hoisted and can be called here, but it reads the constant
 * text, which must therefore stay above this union.
 */
export const TransformOptionsSchema = Schema.Union(
  step("identity", NoOptions),
  step(
    "pivot",
    Schema.Struct({ expectedSeriesColumns: Schema.optional(Schema.Array(Schema.String)) }),
  ),
  step("normalize", NoOptions),
  step(
    "trailingAverage",
    Schema.Struct({
      periods: positiveInteger(7),
      valueColumn: Schema.String,
      targetColumn: text,
      xColumn: text,
    }),
  ),
  step(
    "comparePeriods",
    Schema.Struct({
      period: Schema.optionalWith(Schema.Literal("Month", "Week", "Quarter", "Year"), {
        default: () => "Month" as const,
      }),
      asOfDate: text,
      compareToLastYear: offByDefault,
      compareAllPeriods: offByDefault,
      computePercentageChange: offByDefault,
      weekOptions: Schema.optional(
        Schema.Struct({
          weekStartsOn: Schema.optionalWith(Schema.Number.pipe(Schema.between(0, 6)), {
            // This default applies only if weekOptions is present: {} becomes { weekStartsOn: 1 },
            // while a missing weekOptions stays missing.
            default: () => 1,
          }),
        }),
      ),
    }),
  ),
  step("duckdb", Schema.Struct({ query: Schema.String })),
  step(
    "histogram",
    Schema.Struct({
      valueColumn: Schema.String,
      bins: positiveInteger(10),
      binColumn: defaultText("bin"),
      countColumn: defaultText("count"),
    }),
  ),
  step(
    "waterfallContribution",
    Schema.Struct({
      dimensionKeys: Schema.Array(Schema.String),
      maxContributions: Schema.optionalWith(Schema.Number, { default: () => 3 }),
      baseValueField: defaultText("baseValue"),
      comparedValueField: defaultText("comparedValue"),
    }),
  ),
);

/**
 * Type is inferred as the literal, such as "pivot", so that each member of the union keeps its own
 * type.
 */
function step<const Type extends string, Options extends Schema.Schema.Any>(
  type: Type,
  options: Options,
) {
  // Defaults sit inside options, so a step that leaves out the whole object gets none of them.
  return Schema.Struct({
    id: text,
    name: Schema.String,
    type: Schema.Literal(type),
    options: Schema.optional(options),
  });
}
