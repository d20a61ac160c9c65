/** Stores an edit of a visualization's marks: in an existing version, or as a new one. */
import type { ReadonlyJSONObject, ReadonlyJSONValue } from "@rocicorp/zero";
import { Schema } from "effect";
import { isPlainRecord } from "../../base/untyped-values.ts";
import type { Mutation } from "../framework/define-mutator.ts";
import { anyValue, optionalText, text, timestamp } from "../framework/fields.ts";
import { contentHashOf } from "./content-hash.ts";
import { creationFields } from "./node-rows.ts";
import { nextVersionOrdinal } from "./version-ordinals.ts";

/**
 * The caller chooses the target: `existingVersionId` overwrites that version, otherwise
 * `versionId` becomes the id of a new one.
 */
export const VisualizationSettingsArgs = Schema.Struct({
  visualizationId: text,
  versionId: optionalText,
  marks: Schema.Array(anyValue),
  vizSpec: anyValue,
  dataBindings: anyValue,
  versionOrdinal: Schema.Number,
  newVizSpec: Schema.optional(anyValue),
  existingVersionId: optionalText,
  timestamp,
});
type Args = typeof VisualizationSettingsArgs.Type;

export async function saveVisualizationVersion({ tx, args, ctx }: Mutation<Args>): Promise<void> {
  const vizSpec = buildChartVizSpec(args);
  // The hash covers the built spec only, so a change to the data bindings alone leaves it the
  // same.
  const content = { vizSpec, dataBindings: args.dataBindings, contentHash: contentHashOf(vizSpec) };
  // Checked first, so an update needs no `versionId`. An empty id counts as absent.
  if (args.existingVersionId) {
    await tx.mutate.dagVisualizationVersions.update({
      id: args.existingVersionId,
      ...content,
      createdAt: args.timestamp,
    });
    return;
  }
  if (!args.versionId) {
    throw new VisualizationVersionCreationError({
      message: "versionId is required for new version creation",
    });
  }
  const { visualizationId, versionOrdinal } = args;
  await tx.mutate.dagVisualizationVersions.insert({
    id: args.versionId,
    visualizationId,
    versionOrdinal: await nextVersionOrdinal(
      tx,
      ctx,
      "visualization",
      visualizationId,
      versionOrdinal,
    ),
    state: "draft",
    ...content,
    ...creationFields(ctx, args.timestamp),
  });
}

/**
 * Marks go to the top level of a chart spec, but into `config` for other specs.
 */
export function buildChartVizSpec({
  marks,
  vizSpec,
  newVizSpec,
}: Pick<Args, "marks" | "vizSpec" | "newVizSpec">): ReadonlyJSONValue {
  // A replacement spec is returned as it is, so `marks` is not merged into it.
  if (newVizSpec !== undefined && newVizSpec !== null) {
    return newVizSpec;
  }
  const spec = recordOrNothing(vizSpec);
  if (spec?.["type"] === "chart") {
    return { ...spec, marks };
  }
  // Without a config object, the stored spec's other fields are dropped too: `{ title: "t" }`
  // becomes a custom spec with only `type` and `config`.
  const config = recordOrNothing(spec?.["config"]);
  // The later fields win over stored ones, so old marks are replaced. `||` also turns an empty
  // `componentType` into "Chart".
  return {
    ...(config && spec),
    type: "custom",
    config: { ...config, componentType: config?.["componentType"] || "Chart", marks },
  };
}

function recordOrNothing(value: ReadonlyJSONValue | undefined) {
  return isPlainRecord(value) ? (value as ReadonlyJSONObject) : undefined;
}

export class VisualizationVersionCreationError extends Schema.TaggedError<VisualizationVersionCreationError>()(
  "VisualizationVersionCreationError",
  { message: Schema.String },
) {}
