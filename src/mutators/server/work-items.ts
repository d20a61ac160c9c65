import { Effect } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import { runMutatorBody } from "../framework/effectful-bodies.ts";
import { WorkItemArgs } from "../namespaces/work-items.ts";

export const workItems = {
  /**
   * Writes nothing and only leaves a tracing span: the product publishes the proposal outside this
   * transaction.
   */
  approveMetricProposalReview: defineMutator(
    WorkItemArgs,
    runMutatorBody("zero-mutators.workItems.approveMetricProposalReview", () => Effect.void),
  ),
};
