/**
 * The server's `agents` mutators: archiving a chat stores its status, and only an archived chat can
 * be deleted.
 */
import { Effect } from "effect";
import { canEditAgent } from "../../shared/permissions.ts";
import {
  clearArchivedRecentItem,
  deleteDescendantsAndRecents,
  lockTree,
  markRecentItemArchived,
  readStatusColumn,
} from "../agents/lifecycle-steps.ts";
import { defineMutator } from "../framework/define-mutator.ts";
import { runMutatorBody, tryMutatorStep } from "../framework/effectful-bodies.ts";
import { requireAccess, requireLifecycleAuthority } from "../guards/agents.ts";
import { rejectForeignTargets } from "../guards/foreign-targets.ts";
import {
  ArchiveAgentArgs,
  DeleteAgentArgs,
  RestoreAgentArgs,
  SetAgentLeafArgs,
  setAgentLeaf,
} from "../namespaces/agents.ts";

/**
 * The steps of a body run in the order of their `yield*`, and the first failure ends the body. The
 * access or authority check therefore has to stand above the writes.
 */
export const agents = {
  setAgentLeaf: defineMutator(
    SetAgentLeafArgs,
    runMutatorBody("zero-mutators.agents.setAgentLeaf", ({ tx, args, ctx }) =>
      Effect.gen(function* () {
        yield* requireAccess(args.agentId, canEditAgent);
        // Both calls share one step. The check is awaited first, so a message id that it rejects
        // ends the step before the leaf is written.
        yield* tryMutatorStep("Failed to set agent leaf", async () => {
          await rejectForeignTargets(tx, ctx, { agentMessages: [args.leafMessageId] });
          await setAgentLeaf({ tx, args, ctx });
        });
      }),
    ),
  ),

  archiveAgent: defineMutator(
    ArchiveAgentArgs,
    runMutatorBody("zero-mutators.agents.archiveAgent", ({ tx, args, ctx }) =>
      Effect.gen(function* () {
        yield* requireLifecycleAuthority(args.agentId, "archive");
        // Has to be read before the update below, which overwrites the column with "archived".
        const status = yield* readStatusColumn(args.agentId, "status");
        // Spreading `false` adds no field. A "stopped" agent is stored with `preArchiveStatus:
        // "stopped"`. If it is archived again, the field is left out, so the column keeps
        // "stopped" and isn't replaced by "archived", and a later restore still finds the real
        // status. The archive time and user are written anew in both cases.
        yield* tryMutatorStep("Failed to archive agent", () =>
          tx.mutate.agents.update({
            id: args.agentId,
            status: "archived",
            ...(status !== "archived" && { preArchiveStatus: status }),
            archivedAt: Date.now(),
            archivedBy: ctx.userId,
            updatedAt: args.timestamp,
          }),
        );
        yield* markRecentItemArchived(args.agentId, args.recentItemId);
      }),
    ),
  ),

  restoreAgent: defineMutator(
    RestoreAgentArgs,
    runMutatorBody("zero-mutators.agents.restoreAgent", ({ tx, args }) =>
      Effect.gen(function* () {
        yield* requireLifecycleAuthority(args.agentId, "restore");
        // This helper takes the SQL column name, whereas the update below uses the camel-case
        // field.
        const status = yield* readStatusColumn(args.agentId, "pre_archive_status");
        // An agent with no stored status comes back as "stopped". The stored status is cleared
        // along with the archive fields, so it serves one restore only.
        yield* tryMutatorStep("Failed to restore agent", () =>
          tx.mutate.agents.update({
            id: args.agentId,
            status: status ?? "stopped",
            preArchiveStatus: null,
            archivedAt: null,
            archivedBy: null,
            updatedAt: args.timestamp,
          }),
        );
        yield* clearArchivedRecentItem(args.agentId);
      }),
    ),
  ),

  deleteAgent: defineMutator(
    DeleteAgentArgs,
    runMutatorBody("zero-mutators.agents.deleteAgent", ({ tx, args }) =>
      Effect.gen(function* () {
        // Taken before the authority check, so that the check and both deletions happen while the
        // lock is held.
        yield* lockTree(args.agentId);
        yield* requireLifecycleAuthority(args.agentId, "delete");
        // Goes before the agent's own deletion, while the row that its descendants hang from still
        // exists.
        yield* deleteDescendantsAndRecents(args.agentId);
        yield* tryMutatorStep("Failed to delete agent", () =>
          tx.mutate.agents.delete({ id: args.agentId }),
        );
      }),
    ),
  ),
};
