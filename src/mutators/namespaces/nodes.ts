import { Schema } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import { clearableText, optionalText, timestamp } from "../framework/fields.ts";
import { rejectPrivateNodeTargets } from "../guards/node-targets.ts";

export const nodes = {
  updateNode: defineMutator(
    Schema.Struct({
      nodeId: Schema.UUID,
      name: optionalText,
      description: clearableText,
      timestamp,
    }),
    async ({ tx, args: { nodeId, timestamp, ...fields }, ctx }) => {
      if (tx.location === "server") {
        await rejectPrivateNodeTargets(tx, ctx, { nodeIds: [nodeId] });
      }
      await tx.mutate.nodes.update({ id: nodeId, ...fields, updatedAt: timestamp });
    },
  ),
};
