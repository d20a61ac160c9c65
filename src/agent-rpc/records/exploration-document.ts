/**
 * A complete exploration. Its parts refer to each other by id, and every reference must be valid.
 */
import { Schema } from "effect";
import {
  allDistinct,
  ExplorationCapability,
  ExplorationDrillTarget,
  ExplorationField,
  ExplorationId,
  ExplorationJoinPath,
  ExplorationQuery,
  measureGroupByAllowed,
} from "./exploration-model.ts";
import { ExplorationSource } from "./exploration-source.ts";
import { list } from "./fields.ts";

/**
 * Checks only the form of each part. It stays separate from ExplorationDocument so that
 * isConsistent can take its type as parameter without depending on the schema that it filters.
 */
const Document = Schema.Struct({
  version: Schema.Literal(1),
  id: ExplorationId,
  source: ExplorationSource,
  fields: list(ExplorationField).pipe(Schema.minItems(1)),
  joinPaths: list(ExplorationJoinPath),
  initialQuery: ExplorationQuery,
  drillTargets: list(ExplorationDrillTarget),
  capabilities: list(ExplorationCapability),
});

export const ExplorationDocument = Document.pipe(
  Schema.filter(isConsistent, {
    // All failed checks give this one message, so it does not show which reference was wrong.
    message: () =>
      "exploration references, field roles, query state, and capabilities must be internally consistent",
  }),
);
export type ExplorationDocument = typeof ExplorationDocument.Type;

function isConsistent(document: typeof Document.Type): boolean {
  const { source, fields, joinPaths, initialQuery: query, drillTargets, capabilities } = document;
  // Dimensions and measures are kept apart because most references demand one role: a measure's id
  // among the query's `dimensionFieldIds` fails even though the field exists.
  const dimensions = idsOf(fields.filter(({ _tag }) => _tag === "Dimension"));
  const measures = idsOf(fields.filter(({ _tag }) => _tag === "Measure"));
  const allFields = idsOf(fields);
  const paths = idsOf(joinPaths);
  const targets = idsOf(drillTargets);
  // Narrower than `dimensions`. If the query groups by "region" alone, a pivot on the dimension
  // "month" is refused, as "month" is not in this set.
  const grouping = new Set(query.dimensionFieldIds);

  // A set drops repeated ids, so a size below the list's length reveals a duplicate: three fields
  // with the ids a, b, a give 2 against 3. Field ids must be unique across both roles, since
  // filters, sorts and drill triggers look them up without naming a role.
  return (
    allFields.size === fields.length &&
    paths.size === joinPaths.length &&
    targets.size === drillTargets.length &&
    hasWarehouseSourceOfItsModel(source) &&
    areIn(dimensions, query.dimensionFieldIds) &&
    areIn(measures, query.measureFieldIds) &&
    // Time grains and pivots can only use fields that the query groups by.
    areIn(grouping, fieldIdsOf(query.timeGrainSelections ?? [])) &&
    areIn(grouping, query.pivotFieldIds) &&
    areIn(allFields, fieldIdsOf(query.filters)) &&
    areIn(allFields, fieldIdsOf(query.sorts)) &&
    joinPaths.every((path) => areIn(dimensions, [path.fromFieldId, path.toFieldId])) &&
    fields.every((field) =>
      field._tag === "Measure"
        ? measureGroupByAllowed(field, dimensions, measures)
        : areIn(paths, field.joinPathIds) &&
          (field.timeGrains === undefined ||
            field.valueType === "Date" ||
            field.valueType === "Timestamp"),
    ) &&
    drillTargets.every(
      (target) =>
        allFields.has(target.triggerFieldId) &&
        areIn(dimensions, target.dimensionFieldIds) &&
        areIn(measures, target.measureFieldIds) &&
        target.bindings.every(
          (binding) =>
            allFields.has(binding.sourceFieldId) && dimensions.has(binding.targetFieldId),
        ),
    ) &&
    capabilities.every((capability) => {
      // A new kind of capability needs its own case. Without one the callback returns undefined,
      // which `every` counts as false, and each document with that capability is rejected.
      switch (capability._tag) {
        case "ChangeDimensions":
        case "Pivot":
          return areIn(dimensions, capability.fieldIds);
        case "ChangeMeasures":
          return areIn(measures, capability.fieldIds);
        case "Filter":
        case "Sort":
          return areIn(allFields, capability.fieldIds);
        case "Drill":
          return areIn(targets, capability.targetIds);
        case "Execute":
          // Strategies are not ids of other parts, so there is no set to look them up in.
          return allDistinct(capability.strategies);
      }
    })
  );
}

/** A warehouse source must have the node version that the semantic model describes. */
function hasWarehouseSourceOfItsModel({
  warehouseSource,
  semanticModel,
}: ExplorationSource): boolean {
  // Without a warehouse source there is nothing to match. With one, a missing semantic model
  // leaves `revision` undefined, and the comparison below then fails the document.
  if (warehouseSource === undefined) return true;
  const revision = semanticModel?.sourceRevision;
  return (
    revision?._tag === "NodeVersion" &&
    revision.nodeVersionId === warehouseSource.sourceNodeVersionId
  );
}

function idsOf<Id>(records: readonly { readonly id: Id }[]): ReadonlySet<Id> {
  return new Set(records.map(({ id }) => id));
}

/**
 * Keeps order and duplicates, so two filters on one field are both passed on and accepted.
 */
function fieldIdsOf<Id>(records: readonly { readonly fieldId: Id }[]): readonly Id[] {
  return records.map(({ fieldId }) => fieldId);
}

/**
 * An empty list passes, so a query without filters or pivots is valid. Repeated ids pass too; this
 * tests only that each one is known.
 */
function areIn<Id>(known: ReadonlySet<Id>, ids: readonly Id[]): boolean {
  return ids.every((id) => known.has(id));
}
