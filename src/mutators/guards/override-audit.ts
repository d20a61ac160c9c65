/**
 * Records that an administrator has acted in place of the owner. The record is written in the
 * mutator's own transaction, so it exists only if the change does.
 */
import type { MutatorContext, ServerTx } from "../../shared/mutator-environment.ts";
import { ADMIN_AUTHORITY_OVERRIDDEN } from "../../shared/permissions.ts";
import { query } from "../framework/statements.ts";

export async function recordAuthorityOverride(
  tx: ServerTx,
  { orgId, userId }: MutatorContext,
  subject: { readonly subjectType: string; readonly subjectId: string },
  payload: {
    /** The mutator's name. */
    readonly action: string;
    readonly ordinaryAuthority: string;
    readonly overrideAuthority: readonly string[];
    readonly targetOwnerUserId: string | null;
  },
): Promise<void> {
  await query(
    tx,
    `insert into activity_events
       (id, organization_id, event_type, actor_type, actor_id, subject_type, subject_id, payload)
     values
       ('ae_' || replace(gen_random_uuid()::text, '-', ''), $1, $2, 'user', $3, $4, $5, $6::text::jsonb)`,
    [
      orgId,
      ADMIN_AUTHORITY_OVERRIDDEN,
      userId,
      subject.subjectType,
      subject.subjectId,
      JSON.stringify(payload),
    ],
  );
}
