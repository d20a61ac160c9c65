/**
 * Mutators of chats, which are stored as agents. The server has its own versions of all except
 * `createAgent`.
 */
import { Schema } from "effect";
import { CreateAgentArgs, createAgent } from "../agents/create-agent.ts";
import { type Mutation, defineMutator } from "../framework/define-mutator.ts";
import { text, timestamp } from "../framework/fields.ts";

export const SetAgentLeafArgs = Schema.Struct({ agentId: text, leafMessageId: text, timestamp });
export const ArchiveAgentArgs = Schema.Struct({ agentId: text, recentItemId: text, timestamp });
export const RestoreAgentArgs = Schema.Struct({ agentId: text, timestamp });
export const DeleteAgentArgs = Schema.Struct({ agentId: text });

export function setAgentLeaf({ tx, args }: Mutation<typeof SetAgentLeafArgs.Type>) {
  return tx.mutate.agents.update({
    id: args.agentId,
    currentLeafMessageId: args.leafMessageId,
    updatedAt: args.timestamp,
  });
}

export const agents = {
  setAgentLeaf: defineMutator(SetAgentLeafArgs, setAgentLeaf),
  createAgent: defineMutator(CreateAgentArgs, createAgent),
  archiveAgent: defineMutator(ArchiveAgentArgs, async ({ tx, args, ctx }) => {
    await tx.mutate.agents.update({
      id: args.agentId,
      status: "archived",
      archivedAt: args.timestamp,
      archivedBy: ctx.userId,
      updatedAt: args.timestamp,
    });
    await tx.mutate.recentItems.update({ id: args.recentItemId, status: "archived" });
  }),
  restoreAgent: defineMutator(RestoreAgentArgs, ({ tx, args }) =>
    tx.mutate.agents.update({
      id: args.agentId,
      archivedAt: null,
      archivedBy: null,
      updatedAt: args.timestamp,
    }),
  ),
  deleteAgent: defineMutator(DeleteAgentArgs, ({ tx, args }) =>
    tx.mutate.agents.delete({ id: args.agentId }),
  ),
};
