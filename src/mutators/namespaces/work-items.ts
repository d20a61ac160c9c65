/** Mutators that close tasks which wait for a user. */
import { Schema } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import { nonEmptyText } from "../framework/fields.ts";
import { closeStoredWorkItem } from "../work-items/close-work-item.ts";

export const WorkItemArgs = Schema.Struct({ workItemId: nonEmptyText });

export const workItems = {
  closeWorkItem: defineMutator(
    Schema.Struct({ ...WorkItemArgs.fields, outcome: nonEmptyText }),
    ({ tx, args, ctx }) =>
      tx.location === "server"
        ? closeStoredWorkItem(tx, ctx, args)
        : tx.mutate.workItems.update({
            id: args.workItemId,
            state: "closed",
            outcome: args.outcome,
          }),
  ),
  approveDocKeeperChatOverrideReview: predictedClose("approved"),
  approveMetricProposalReview: predictedClose("approved"),
  approveAgentEmailSendRequest: predictedClose("approved"),
  rejectAgentEmailSendRequest: predictedClose("rejected"),
};

/**
 * Closes the task only in the client. The product closes the stored task after it has carried out
 * the decision.
 */
function predictedClose(outcome: "approved" | "rejected") {
  return defineMutator(WorkItemArgs, async ({ tx, args }) => {
    if (tx.location === "client") {
      await tx.mutate.workItems.update({ id: args.workItemId, state: "closed", outcome });
    }
  });
}
