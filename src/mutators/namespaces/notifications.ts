/**
 * Mutators that mark notifications as seen or unseen. A client has only some of the rows, and
 * changes at most one. The server changes all rows with one statement, which skips those that
 * already have the new status. So a repeated call changes nothing.
 */
import { Schema } from "effect";
import type { MutatorContext, ServerTx } from "../../shared/mutator-environment.ts";
import { defineMutator } from "../framework/define-mutator.ts";
import { nonEmptyText, optionalText } from "../framework/fields.ts";
import { query } from "../framework/statements.ts";

const NotificationArgs = Schema.Struct({ notificationId: nonEmptyText });

const TO_SEEN = "set status = 'seen', seen_at = now() where status = 'unseen'";
const TO_UNSEEN = "set status = 'unseen' where status = 'seen'";

export const notifications = {
  markSubjectSeen: defineMutator(
    Schema.Struct({
      subjectType: nonEmptyText,
      subjectId: nonEmptyText,
      seedNotificationId: optionalText,
    }),
    async ({ tx, args, ctx }) => {
      if (tx.location === "server") {
        await updateOwn(tx, ctx, `${TO_SEEN} and subject_type = $3 and subject_id = $4`, [
          args.subjectType,
          args.subjectId,
        ]);
      } else if (args.seedNotificationId) {
        await tx.mutate.notificationItems.update({
          id: args.seedNotificationId,
          status: "seen",
          seenAt: Date.now(),
        });
      }
    },
  ),

  markRowUnread: defineMutator(NotificationArgs, ({ tx, args: { notificationId: id }, ctx }) =>
    tx.location === "server"
      ? updateOwn(tx, ctx, `${TO_UNSEEN} and id = $3`, [id])
      : tx.mutate.notificationItems.update({ id, status: "unseen" }),
  ),

  markRowSeen: defineMutator(NotificationArgs, ({ tx, args: { notificationId: id }, ctx }) =>
    tx.location === "server"
      ? updateOwn(tx, ctx, `${TO_SEEN} and id = $3`, [id])
      : tx.mutate.notificationItems.update({ id, status: "seen", seenAt: Date.now() }),
  ),

  markAllSeen: defineMutator(Schema.Struct({}), async ({ tx, ctx }) => {
    if (tx.location === "server") {
      await updateOwn(tx, ctx, TO_SEEN, []);
    }
  }),
};

/** The SQL in `change` refers to the values in `params` as `$3`, `$4` and so on. */
async function updateOwn(
  tx: ServerTx,
  ctx: MutatorContext,
  change: string,
  params: readonly string[],
) {
  await query(
    tx,
    `update notification_items ${change} and organization_id = $1 and recipient_user_id = $2`,
    [ctx.orgId, ctx.userId, ...params],
  );
}
