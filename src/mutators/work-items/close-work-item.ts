/**
 * Closes a task on the server, with a single conditional update, so that concurrent calls cannot
 * replace each other's outcome. A repeated call with the same outcome succeeds.
 */
import { Schema } from "effect";
import type { MutatorContext, ServerTx } from "../../shared/mutator-environment.ts";
import { hasRow, query } from "../framework/statements.ts";
import { authorizationDenied, flaggedDetails } from "../guards/refusals.ts";

/** Outcomes that need more than closing the task. Each has a mutator of its own. */
const RESERVED_OUTCOMES = [
  {
    outcome: "approved",
    kind: "doc_keeper.chat_override_review",
    use: "approveDocKeeperChatOverrideReview so the deferred CDC + datasets.column_schema writes land",
  },
  {
    outcome: "approved",
    kind: "metric.proposal_review",
    use: "approveMetricProposalReview so the proposed SQL is published, re-pinned, and materialized",
  },
  {
    outcome: "approved",
    kind: "agent.email_send_approval",
    use: "approveAgentEmailSendRequest so the email send request is marked approved",
  },
  {
    outcome: "rejected",
    kind: "agent.email_send_approval",
    use: "rejectAgentEmailSendRequest so the email send request is marked rejected",
  },
];

const THIS_ITEM = "id = $1 and organization_id = $2";
const IS_OWN = `(
  (assignee_principal_type = 'user' and assignee_principal_id = $3) or
  (created_by_principal_type = 'user' and created_by_principal_id = $3))`;

export async function closeStoredWorkItem(
  tx: ServerTx,
  { orgId, userId }: MutatorContext,
  { workItemId, outcome }: { readonly workItemId: string; readonly outcome: string },
): Promise<void> {
  const readItem = async () => {
    const [item] = await query<{
      kind: string;
      state: string;
      outcome: string | null;
      isOwn: boolean | null;
    }>(tx, `select kind, state, outcome, ${IS_OWN} as "isOwn" from work_items where ${THIS_ITEM}`, [
      workItemId,
      orgId,
      userId,
    ]);
    return item;
  };

  const kind = (await readItem())?.kind;
  const reserved = RESERVED_OUTCOMES.find(
    (entry) => entry.outcome === outcome && entry.kind === kind,
  );
  if (reserved) {
    throw new WorkItemCloseApprovalGuardError({
      message: `workItems.closeWorkItem refuses outcome='${outcome}' for kind='${kind}'; use workItems.${reserved.use}`,
    });
  }

  const close = `
    update work_items set state = 'closed', outcome = $4, closed_at = now(),
      closed_by_principal_type = 'user', closed_by_principal_id = $3
    where ${THIS_ITEM} and state = 'open' and ${IS_OWN}
    returning id`;
  if (await hasRow(tx, close, [workItemId, orgId, userId, outcome])) {
    return;
  }

  const item = await readItem();
  const refuse = (message: string) => new WorkItemCloseRefusalError({ message, workItemId });
  if (!item) {
    throw refuse(`Work item ${workItemId} not found`);
  }
  if (!item.isOwn) {
    throw new WorkItemCloseRefusalError({
      message: "You can only close a task you were assigned or created yourself.",
      workItemId,
      authorizationDenied: true,
    });
  }
  if (item.state !== "closed") {
    throw refuse(`Work item ${workItemId} could not be closed; it changed during the request.`);
  }
  if (item.outcome !== outcome) {
    throw refuse(`This task was already closed as '${item.outcome ?? "unknown"}'.`);
  }
}

export class WorkItemCloseApprovalGuardError extends Schema.TaggedError<WorkItemCloseApprovalGuardError>()(
  "WorkItemCloseApprovalGuardError",
  { message: Schema.String },
) {}

export class WorkItemCloseRefusalError extends Schema.TaggedError<WorkItemCloseRefusalError>()(
  "WorkItemCloseRefusalError",
  { message: Schema.String, workItemId: Schema.String, authorizationDenied },
) {
  get details() {
    return flaggedDetails(this);
  }
}
