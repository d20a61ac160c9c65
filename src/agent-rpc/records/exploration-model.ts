/**
 * The types of explorations, which are pivot-style views of the result of one node run: the fields
 * that a view offers, how measures are computed, and the query that the user of the view changes.
 * The SQL analysis creates these records and the cloud reads them, so both must agree on every
 * change.
 */
import { Schema } from "effect";
import { CanonicalDateString, CanonicalUtcTimestamp } from "../../shared/metrics/metric-values.ts";
import { list, NonEmptyText, optional } from "./fields.ts";

/**
 * The brands of this and the following ids exist for the type checker alone. At run time each id
 * is a plain string, but a filter id cannot be passed where a field id is expected.
 */
export const ExplorationId = NonEmptyText.pipe(Schema.brand("ExplorationId"));
export type ExplorationId = typeof ExplorationId.Type;

export const ExplorationFieldId = NonEmptyText.pipe(Schema.brand("ExplorationFieldId"));
export type ExplorationFieldId = typeof ExplorationFieldId.Type;

export const ExplorationJoinPathId = NonEmptyText.pipe(Schema.brand("ExplorationJoinPathId"));
export type ExplorationJoinPathId = typeof ExplorationJoinPathId.Type;

export const ExplorationDrillTargetId = NonEmptyText.pipe(Schema.brand("ExplorationDrillTargetId"));
export type ExplorationDrillTargetId = typeof ExplorationDrillTargetId.Type;

export const ExplorationFilterId = NonEmptyText.pipe(Schema.brand("ExplorationFilterId"));
export type ExplorationFilterId = typeof ExplorationFilterId.Type;

export const ExplorationSortId = NonEmptyText.pipe(Schema.brand("ExplorationSortId"));
export type ExplorationSortId = typeof ExplorationSortId.Type;

/**
 * An empty list passes, and the order of the ids is kept. The filter reads `allDistinct` while the
 * module loads, which works because function declarations are hoisted; as a `const` further down
 * it would throw here.
 */
export const UniqueFieldIds = list(ExplorationFieldId).pipe(
  Schema.filter(allDistinct, { message: () => "exploration field ids must be unique" }),
);

export const ExplorationValueType = Schema.Literal(
  "String",
  "Number",
  "Boolean",
  "Date",
  "Timestamp",
  "Json",
);
export type ExplorationValueType = typeof ExplorationValueType.Type;

export const ExplorationTimeGrain = Schema.Literal(
  "Hour",
  "Day",
  "Week",
  "Month",
  "Quarter",
  "Year",
);
export type ExplorationTimeGrain = typeof ExplorationTimeGrain.Type;

/**
 * Unlike `ExplorationTimeGrain` it has no hour, so relative windows are at least a day long.
 */
export const RelativeDateUnit = Schema.Literal("Day", "Week", "Month", "Quarter", "Year");
export type RelativeDateUnit = typeof RelativeDateUnit.Type;

export const JoinCardinality = Schema.Literal("OneToOne", "ManyToOne", "OneToMany", "ManyToMany");
export type JoinCardinality = typeof JoinCardinality.Type;

/**
 * The tag keeps apart values that look the same when written as JSON: the text "2024-01-01" and
 * the date 2024-01-01 are different literals. Null is a literal of its own and not a missing
 * value.
 */
export const ExplorationLiteral = Schema.Union(
  Schema.TaggedStruct("Null", {}),
  Schema.TaggedStruct("Boolean", { value: Schema.Boolean }),
  Schema.TaggedStruct("Number", { value: Schema.Number }),
  Schema.TaggedStruct("String", { value: Schema.String }),
  Schema.TaggedStruct("Date", { value: CanonicalDateString }),
  Schema.TaggedStruct("Timestamp", { value: CanonicalUtcTimestamp }),
);
export type ExplorationLiteral = typeof ExplorationLiteral.Type;

/**
 * An empty set is refused, so a set predicate has at least one value to compare with. Repeated
 * values are accepted.
 */
const Literals = list(ExplorationLiteral).pipe(Schema.minItems(1));

/**
 * The leaves of a measure condition. They reuse tags of `ExplorationFilter` but allow less: there
 * is no text search, range or relative window. `NotIn` is missing too, but a `Not` around an `In`
 * expresses it.
 */
const FieldPredicate = Schema.Union(
  Schema.TaggedStruct("ScalarPredicate", {
    fieldId: ExplorationFieldId,
    operator: Schema.Literal(
      "Equals",
      "NotEquals",
      "GreaterThan",
      "GreaterThanOrEqual",
      "LessThan",
      "LessThanOrEqual",
    ),
    value: ExplorationLiteral,
  }),
  Schema.TaggedStruct("SetPredicate", {
    fieldId: ExplorationFieldId,
    operator: Schema.Literal("In"),
    values: Literals,
  }),
  Schema.TaggedStruct("NullPredicate", {
    fieldId: ExplorationFieldId,
    operator: Schema.Literal("IsNull", "IsNotNull"),
  }),
);

/** The condition of a filtered aggregate. Unlike the filters of a query it has no ids. */
export type MeasurePredicate = PredicateTree<typeof FieldPredicate.Type>;
/**
 * Generic over the leaf because the recursive schema below must state both its decoded and its
 * encoded type, and these differ only in their leaves.
 */
type PredicateTree<Leaf> =
  | Leaf
  | { readonly _tag: "And" | "Or"; readonly predicates: readonly PredicateTree<Leaf>[] }
  | { readonly _tag: "Not"; readonly predicate: PredicateTree<Leaf> };

/**
 * `MeasurePredicate` is declared below and contains this schema, so a direct reference would fail
 * while the module loads; `suspend` delays it until the schema is used. The return type is written
 * out because TypeScript cannot infer a type from a circular definition.
 */
const NestedPredicate = Schema.suspend(
  (): Schema.Schema<MeasurePredicate, PredicateTree<typeof FieldPredicate.Encoded>> =>
    MeasurePredicate,
);
/**
 * `And` and `Or` need at least one predicate, which spares readers from deciding what an empty
 * group means. Groups and negations may be nested to any depth, so code that walks a predicate has
 * to recurse.
 */
export const MeasurePredicate = Schema.Union(
  FieldPredicate,
  Schema.Struct({
    _tag: Schema.Literal("And", "Or"),
    predicates: list(NestedPredicate).pipe(Schema.minItems(1)),
  }),
  Schema.TaggedStruct("Not", { predicate: NestedPredicate }),
);

/**
 * The operand may be a literal: a count over the number 1 counts the rows that pass the filter,
 * without naming a field. The filter is required; aggregates without a condition use the other
 * variants of `ExplorationAggregation`.
 */
export const FilteredAggregate = Schema.TaggedStruct("FilteredAggregate", {
  operation: Schema.Literal("Count", "CountDistinct", "Sum", "Average", "Minimum", "Maximum"),
  operand: Schema.Union(
    Schema.TaggedStruct("Field", { fieldId: ExplorationFieldId }),
    Schema.TaggedStruct("Literal", { value: ExplorationLiteral }),
  ),
  filter: MeasurePredicate,
});
export type FilteredAggregate = typeof FilteredAggregate.Type;

/** How a measure is computed. */
export const ExplorationAggregation = Schema.Union(
  FilteredAggregate,
  Schema.TaggedStruct("CountRows", {}),
  Schema.TaggedStruct("CountDistinct", { fieldId: ExplorationFieldId }),
  Schema.TaggedStruct("Aggregate", {
    operation: Schema.Literal("Sum", "Average", "Minimum", "Maximum"),
    fieldId: ExplorationFieldId,
  }),
  Schema.TaggedStruct("Ratio", {
    numeratorMeasureId: ExplorationFieldId,
    denominatorMeasureId: ExplorationFieldId,
  }),
  Schema.TaggedStruct("Percentile", {
    fieldId: ExplorationFieldId,
    percentile: Schema.Number.pipe(Schema.between(0, 1)),
  }),
  /** The source rows contain values that are already aggregated. */
  Schema.TaggedStruct("PreAggregated", {
    rollupBehavior: Schema.Literal("Additive", "NonAdditive"),
    allowedGroupByFieldIds: UniqueFieldIds,
    groupingSets: optional(
      Schema.Struct({
        periodFieldId: ExplorationFieldId,
        breakdownFieldIds: UniqueFieldIds,
        /** The result column that marks total rows. */
        totalMarkerColumn: Schema.NonEmptyTrimmedString,
      }),
    ),
  }),
);
export type ExplorationAggregation = typeof ExplorationAggregation.Type;

export const ExplorationDimension = Schema.TaggedStruct("Dimension", {
  id: ExplorationFieldId,
  name: NonEmptyText,
  label: NonEmptyText,
  description: optional(Schema.String),
  valueType: ExplorationValueType,
  nullable: Schema.Boolean,
  timeGrains: optional(list(ExplorationTimeGrain)),
  /** The join paths that lead to the dimension. */
  joinPathIds: list(ExplorationJoinPathId),
});
export type ExplorationDimension = typeof ExplorationDimension.Type;

export const ExplorationMeasure = Schema.TaggedStruct("Measure", {
  id: ExplorationFieldId,
  name: NonEmptyText,
  label: NonEmptyText,
  description: optional(Schema.String),
  valueType: ExplorationValueType,
  aggregation: ExplorationAggregation,
  format: optional(NonEmptyText),
});
export type ExplorationMeasure = typeof ExplorationMeasure.Type;

/**
 * Dimensions and measures share one id type, so an id alone does not tell the role of its field.
 * Code that needs the role looks at `_tag`, as `buildExplorationCapabilities` does.
 */
export const ExplorationField = Schema.Union(ExplorationDimension, ExplorationMeasure);
export type ExplorationField = typeof ExplorationField.Type;

export const ExplorationJoinPath = Schema.Struct({
  id: ExplorationJoinPathId,
  label: NonEmptyText,
  fromFieldId: ExplorationFieldId,
  toFieldId: ExplorationFieldId,
  cardinality: JoinCardinality,
  /** True if following the path never multiplies rows. */
  fanoutSafe: Schema.Boolean,
});
export type ExplorationJoinPath = typeof ExplorationJoinPath.Type;

/**
 * Shared by `Last` and `Next`. The count includes both limits, so 1 and 1,000 decode while 0 and
 * 1,001 do not; the direction comes from the tag and not from a negative count.
 */
const periods = {
  unit: RelativeDateUnit,
  count: Schema.Int.pipe(Schema.between(1, 1_000)),
  completePeriods: Schema.Boolean,
};
/**
 * `This` stands for a single period and therefore has a unit but no count.
 */
export const RelativeDateWindow = Schema.Union(
  Schema.TaggedStruct("Last", periods),
  Schema.TaggedStruct("Next", periods),
  Schema.TaggedStruct("This", { unit: RelativeDateUnit, toDate: Schema.Boolean }),
);
export type RelativeDateWindow = typeof RelativeDateWindow.Type;

/**
 * A filter has an id besides its field id because several filters may apply to one field, and
 * `RemoveFilter` must be able to name one of them.
 */
const filtered = { id: ExplorationFilterId, fieldId: ExplorationFieldId };
/**
 * `RangePredicate` requires both bounds. A range that is open on one side is written as a
 * `ScalarPredicate`, for example with `GreaterThanOrEqual`.
 */
export const ExplorationFilter = Schema.Union(
  Schema.TaggedStruct("ScalarPredicate", {
    ...filtered,
    operator: Schema.Literal(
      "Equals",
      "NotEquals",
      "GreaterThan",
      "GreaterThanOrEqual",
      "LessThan",
      "LessThanOrEqual",
      "Contains",
      "StartsWith",
    ),
    value: ExplorationLiteral,
  }),
  Schema.TaggedStruct("SetPredicate", {
    ...filtered,
    operator: Schema.Literal("In", "NotIn"),
    values: Literals,
  }),
  Schema.TaggedStruct("RangePredicate", {
    ...filtered,
    lower: ExplorationLiteral,
    upper: ExplorationLiteral,
  }),
  Schema.TaggedStruct("NullPredicate", {
    ...filtered,
    operator: Schema.Literal("IsNull", "IsNotNull"),
  }),
  Schema.TaggedStruct("RelativeDatePredicate", { ...filtered, window: RelativeDateWindow }),
);
export type ExplorationFilter = typeof ExplorationFilter.Type;

/**
 * Only the filter ids must differ. Two filters on the same field are valid, for example one that
 * sets a minimum and one that sets a maximum.
 */
export const ExplorationFilters = list(ExplorationFilter).pipe(
  Schema.filter((filters) => allDistinct(filters.map(({ id }) => id)), {
    // Tests compare this text, preceded by the path of the list, so a change of wording has to be
    // made there too.
    message: () => "exploration filter ids must be unique",
  }),
);

export const ExplorationSort = Schema.Struct({
  id: ExplorationSortId,
  fieldId: ExplorationFieldId,
  direction: Schema.Literal("Ascending", "Descending"),
});
export type ExplorationSort = typeof ExplorationSort.Type;

/**
 * Field ids must differ as well as sort ids: rows that are still tied after a sort on a field have
 * equal values in it, so a second sort on that field could not order them.
 */
export const ExplorationSorts = list(ExplorationSort).pipe(
  Schema.filter(
    (sorts) =>
      allDistinct(sorts.map(({ id }) => id)) && allDistinct(sorts.map(({ fieldId }) => fieldId)),
    { message: () => "exploration sort ids and field ids must be unique" },
  ),
);

export const TimeGrainSelection = Schema.Struct({
  fieldId: ExplorationFieldId,
  grain: ExplorationTimeGrain,
});
export type TimeGrainSelection = typeof TimeGrainSelection.Type;

/**
 * Both limits are inclusive: 100,000 rows are accepted and 100,001 are refused. Zero is refused
 * too, so a limit cannot be used to ask for an empty result.
 */
export const RowLimit = Schema.Int.pipe(Schema.between(1, 100_000));
export const ColumnLimit = Schema.Int.pipe(Schema.between(1, 10_000));

/** What a view shows: its user's choice of fields, filters, order and limits. */
export const ExplorationQuery = Schema.Struct({
  dimensionFieldIds: UniqueFieldIds,
  measureFieldIds: UniqueFieldIds,
  /** Dimensions whose values become columns. */
  pivotFieldIds: UniqueFieldIds,
  timeGrainSelections: optional(
    list(TimeGrainSelection).pipe(
      Schema.filter((selections) => allDistinct(selections.map(({ fieldId }) => fieldId)), {
        // The check runs only if the list is present. One field can have one grain, so selecting
        // both Day and Hour for the same field is refused.
        message: () => "exploration time grain field ids must be unique",
      }),
    ),
  ),
  filters: ExplorationFilters,
  sorts: ExplorationSorts,
  rowLimit: RowLimit,
  columnLimit: optional(ColumnLimit),
});
export type ExplorationQuery = typeof ExplorationQuery.Type;

export const DrillBinding = Schema.Struct({
  sourceFieldId: ExplorationFieldId,
  targetFieldId: ExplorationFieldId,
});
export type DrillBinding = typeof DrillBinding.Type;

/**
 * The two id lists refuse repeats, but the bindings are an ordinary list that may be empty.
 * Whether the ids belong to existing fields cannot be seen from the target alone.
 */
export const ExplorationDrillTarget = Schema.Struct({
  id: ExplorationDrillTargetId,
  label: NonEmptyText,
  triggerFieldId: ExplorationFieldId,
  dimensionFieldIds: UniqueFieldIds,
  measureFieldIds: UniqueFieldIds,
  bindings: list(DrillBinding),
});
export type ExplorationDrillTarget = typeof ExplorationDrillTarget.Type;

/** What the user of a view may change, and how the changed query can be executed. */
export const ExplorationCapability = Schema.Union(
  Schema.TaggedStruct("ChangeDimensions", { fieldIds: UniqueFieldIds }),
  Schema.TaggedStruct("ChangeMeasures", { fieldIds: UniqueFieldIds }),
  Schema.TaggedStruct("Filter", { fieldIds: UniqueFieldIds }),
  Schema.TaggedStruct("Sort", { fieldIds: UniqueFieldIds }),
  Schema.TaggedStruct("Pivot", { fieldIds: UniqueFieldIds }),
  Schema.TaggedStruct("Drill", {
    targetIds: list(ExplorationDrillTargetId).pipe(
      Schema.filter(allDistinct, {
        message: () => "exploration drill target ids must be unique",
      }),
    ),
  }),
  Schema.TaggedStruct("Execute", {
    strategies: list(Schema.Literal("MaterializedResult", "DuckDb", "Warehouse", "Hybrid")).pipe(
      Schema.minItems(1),
    ),
  }),
);
export type ExplorationCapability = typeof ExplorationCapability.Type;

/** A single change that the user makes to the query. */
export const ExplorationAction = Schema.Union(
  Schema.Struct({
    _tag: Schema.Literal(
      "AddDimension",
      "RemoveDimension",
      "AddMeasure",
      "RemoveMeasure",
      "Pivot",
      "Unpivot",
    ),
    fieldId: ExplorationFieldId,
  }),
  Schema.TaggedStruct("AddFilter", { filter: ExplorationFilter }),
  Schema.TaggedStruct("RemoveFilter", { filterId: ExplorationFilterId }),
  Schema.TaggedStruct("AddSort", { sort: ExplorationSort }),
  Schema.TaggedStruct("RemoveSort", { sortId: ExplorationSortId }),
  Schema.TaggedStruct("SetRowLimit", { rowLimit: RowLimit }),
  Schema.TaggedStruct("Drill", { targetId: ExplorationDrillTargetId }),
);
/**
 * `Pivot` and `Drill` are also tags of `ExplorationCapability`, with other contents: an action
 * names one field or target, while a capability lists those that are allowed.
 */
export type ExplorationAction = typeof ExplorationAction.Type;

/** Returns the ids of all fields in a predicate, depth first, with repeats. */
export function predicateFieldIds(predicate: MeasurePredicate): ExplorationFieldId[] {
  // The tags of the groups are handled one by one and the leaves share the default case. A new
  // kind of leaf therefore needs no change here as long as it has a `fieldId`.
  switch (predicate._tag) {
    case "And":
    case "Or":
      // Keeps the order of the predicates: `Not(And(a, b, a))` gives a, b, a.
      return predicate.predicates.flatMap(predicateFieldIds);
    case "Not":
      return predicateFieldIds(predicate.predicate);
    default:
      return [predicate.fieldId];
  }
}

/** Returns the ids of the filter's fields and, if the operand is a field, of the operand. */
export function filteredAggregateFieldIds(aggregate: FilteredAggregate): ExplorationFieldId[] {
  const { operand, filter } = aggregate;
  // The operand comes first. A literal operand adds nothing, so a count over the number 1 that is
  // filtered by `day` gives just `day`.
  return [...(operand._tag === "Field" ? [operand.fieldId] : []), ...predicateFieldIds(filter)];
}

/**
 * Returns the aggregate with its field ids replaced by those that `map` returns, or undefined if
 * `map` returns none for one of them.
 */
export function remapFilteredAggregateFieldIds(
  aggregate: FilteredAggregate,
  map: (fieldId: ExplorationFieldId) => ExplorationFieldId | undefined,
): FilteredAggregate | undefined {
  // All replacements are looked up before anything is rebuilt, so a missing one ends the function
  // early and the code below need not handle that case.
  const remapped = new Map<ExplorationFieldId, ExplorationFieldId>();
  // The set removes repeats, so `map` is called once for each different id: for a, b, a it is
  // called twice.
  for (const fieldId of new Set(filteredAggregateFieldIds(aggregate))) {
    const newId = map(fieldId);
    if (newId === undefined) return undefined;
    remapped.set(fieldId, newId);
  }
  // The assertion holds because `filteredAggregateFieldIds` visits the same operand and leaves
  // that are rebuilt below. If a new place for a field id is added to one of the two walks but not
  // to the other, `undefined` ends up as an id without an error. The type parameter keeps the
  // exact type of the part, with its operator and values.
  const onNewField = <Part extends { readonly fieldId: ExplorationFieldId }>(part: Part): Part => ({
    ...part,
    fieldId: remapped.get(part.fieldId)!,
  });
  // Follows the same cases as `predicateFieldIds` but returns new objects, so the aggregate that
  // the caller passed in is not changed.
  const remapPredicate = (predicate: MeasurePredicate): MeasurePredicate => {
    switch (predicate._tag) {
      case "And":
      case "Or":
        // Spreading the predicate keeps its tag, so one branch serves both `And` and `Or`.
        return { ...predicate, predicates: predicate.predicates.map(remapPredicate) };
      case "Not":
        return { ...predicate, predicate: remapPredicate(predicate.predicate) };
      default:
        return onNewField(predicate);
    }
  };
  const { operand, filter } = aggregate;
  return {
    ...aggregate,
    operand: operand._tag === "Field" ? onNewField(operand) : operand,
    filter: remapPredicate(filter),
  };
}

/** Returns the default capabilities of a view with these fields: everything except drilling. */
export function buildExplorationCapabilities(
  fields: readonly ExplorationField[],
  options: { readonly warehouseExecution?: boolean | undefined } = {},
): ExplorationCapability[] {
  // Keeps the order of `fields`, which thereby becomes the order of the ids in the capabilities.
  const idsOf = (role: ExplorationField["_tag"]) =>
    fields.filter(({ _tag }) => _tag === role).map(({ id }) => id);
  const dimensions = idsOf("Dimension");
  const measures = idsOf("Measure");
  // Filters and pivots are offered for dimensions only, while sorting also covers measures, listed
  // after the dimensions. `warehouseExecution` adds `Warehouse` but not `Hybrid`, which a caller
  // has to add itself. With no fields the id lists are empty, but `Execute` still names two
  // strategies.
  return [
    { _tag: "ChangeDimensions", fieldIds: dimensions },
    { _tag: "ChangeMeasures", fieldIds: measures },
    { _tag: "Filter", fieldIds: dimensions },
    { _tag: "Sort", fieldIds: [...dimensions, ...measures] },
    { _tag: "Pivot", fieldIds: dimensions },
    {
      _tag: "Execute",
      strategies: [
        "MaterializedResult",
        "DuckDb",
        ...(options.warehouseExecution ? (["Warehouse"] as const) : []),
      ],
    },
  ];
}

/** Whether a measure can be computed from these dimensions and measures. */
export function measureGroupByAllowed(
  measure: ExplorationMeasure,
  dimensionIds: ReadonlySet<ExplorationFieldId>,
  measureIds: ReadonlySet<ExplorationFieldId>,
): boolean {
  const { aggregation } = measure;
  // True for an empty list, so a pre-aggregated measure that allows no grouping fields passes this
  // part of the check.
  const areDimensions = (ids: readonly ExplorationFieldId[]) =>
    ids.every((id) => dimensionIds.has(id));
  switch (aggregation._tag) {
    case "FilteredAggregate":
      // Both the operand and the fields of the condition must be dimensions. A sum over the
      // measure `revenue` is refused even if its filter uses dimensions only.
      return areDimensions(filteredAggregateFieldIds(aggregation));
    case "CountRows":
      return true;
    case "Ratio":
      // The measure's own id is excluded explicitly because callers may pass a set that contains
      // it. A ratio with the id `other` and the numerator `other` is refused, although `other` is
      // a known measure.
      return [aggregation.numeratorMeasureId, aggregation.denominatorMeasureId].every(
        (id) => id !== measure.id && measureIds.has(id),
      );
    // The grouping sets are optional, but if present, their period and breakdowns must be
    // dimensions and the period must not be a breakdown as well. With the period `day`, the
    // breakdown `country` passes and the breakdown `day` does not.
    case "PreAggregated": {
      const { allowedGroupByFieldIds, groupingSets } = aggregation;
      return (
        areDimensions(allowedGroupByFieldIds) &&
        (groupingSets === undefined ||
          (areDimensions([groupingSets.periodFieldId, ...groupingSets.breakdownFieldIds]) &&
            !groupingSets.breakdownFieldIds.includes(groupingSets.periodFieldId)))
      );
    }
    // Covers `CountDistinct`, `Aggregate` and `Percentile`, which each read one field. It has to
    // be a dimension, so these cannot be stacked on another measure.
    default:
      return dimensionIds.has(aggregation.fieldId);
  }
}

/**
 * A set drops repeats, so the sizes differ exactly if an entry occurs twice: a, b, a gives 2
 * against 3. An empty list is distinct. Must stay a function declaration, because schemas above
 * use it while the module loads.
 */
export function allDistinct(entries: readonly string[]): boolean {
  return new Set(entries).size === entries.length;
}
