import { Schema } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import { clearableText, optionalText, text, timestamp } from "../framework/fields.ts";

export const visualizations = {
  updateVisualization: defineMutator(
    Schema.Struct({
      visualizationId: text,
      name: optionalText,
      description: clearableText,
      timestamp,
    }),
    ({ tx, args: { visualizationId, timestamp, ...fields } }) =>
      tx.mutate.dagVisualizations.update({ id: visualizationId, ...fields, updatedAt: timestamp }),
  ),
};
