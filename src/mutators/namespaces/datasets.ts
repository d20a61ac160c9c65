import { Schema } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import { text } from "../framework/fields.ts";

export const DatasetAccessArgs = Schema.Struct({
  datasetId: text,
  mode: Schema.Literal("public", "hidden", "inherit"),
});

export const datasets = {
  /** A client cannot know which access a dataset inherits, so only the server sets it. */
  updateDatasetAccess: defineMutator(DatasetAccessArgs, ({ tx, args: { datasetId: id, mode } }) =>
    tx.mutate.datasets.update(
      mode === "inherit"
        ? { id, accessOverride: null }
        : { id, access: mode, accessOverride: mode },
    ),
  ),
};
