/**
 * Mutators of a user's favorites. The organisation and the user are part of a favorite's key, so
 * users can change only their own.
 */
import { Schema } from "effect";
import type { MutatorContext } from "../../shared/mutator-environment.ts";
import { defineMutator } from "../framework/define-mutator.ts";
import { optionalNumber, optionalText, text } from "../framework/fields.ts";
import { itemTarget, rejectForeignTargets } from "../guards/foreign-targets.ts";
import { requireReportAccess } from "../guards/reports.ts";

const Item = Schema.Struct({
  itemType: Schema.Literal("node", "report", "artifact", "query", "metric", "agent", "project"),
  itemId: text,
});
const FavoriteArgs = Schema.Struct({
  ...Item.fields,
  sortOrder: optionalNumber,
  title: optionalText,
});

export const favorites = {
  addFavorite: defineMutator(FavoriteArgs, async ({ tx, args, ctx }) => {
    const { itemType, itemId, sortOrder = 0, title } = args;
    const reportId = itemType === "report" ? itemId : null;
    if (reportId !== null) {
      await requireReportAccess(tx, ctx, reportId, "view");
    }
    await rejectForeignTargets(tx, ctx, itemTarget(itemType, itemId));
    await tx.mutate.favorites.upsert({
      ...keyOf(args, ctx),
      reportId,
      sortOrder,
      ...(title !== undefined && { title }),
    });
  }),

  removeFavorite: defineMutator(FavoriteArgs, ({ tx, args, ctx }) =>
    tx.mutate.favorites.delete(keyOf(args, ctx)),
  ),

  reorderFavorites: defineMutator(
    Schema.Struct({
      orderedItems: Schema.Array(Schema.Struct({ ...Item.fields, sortOrder: Schema.Number })),
    }),
    async ({ tx, args, ctx }) => {
      for (const item of args.orderedItems) {
        await tx.mutate.favorites.update({ ...keyOf(item, ctx), sortOrder: item.sortOrder });
      }
    },
  ),
};

function keyOf({ itemType, itemId }: typeof Item.Type, { orgId, userId }: MutatorContext) {
  return { organizationId: orgId, userId, itemType, itemId };
}
