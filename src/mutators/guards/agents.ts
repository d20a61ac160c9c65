/**
 * Guards that decide who may change, archive, restore and delete a chat. They run only on the
 * server.
 */
import { Effect, Schema } from "effect";
import {
  ZeroMutatorEnvironment,
  authorizationDeniedDetails,
} from "../../shared/mutator-environment.ts";
import {
  type AccessLevel,
  type ChatAction,
  type Sharing,
  chatDenialMessage,
  decideAgentLifecycleAction,
  resolveAgentAccess,
} from "../../shared/permissions.ts";
import { tryServerStep } from "../framework/effectful-bodies.ts";
import { findById } from "../framework/statements.ts";
import { recordAuthorityOverride } from "./override-audit.ts";

export const requireAccess = Effect.fn("zero-mutators.agents.requireAccess")(function* (
  agentId: string,
  suffices: (access: AccessLevel) => boolean,
) {
  const { access } = yield* loadAgent(
    agentId,
    AGENT_WITH_GRANT,
    `Failed to verify agent access for ${agentId}`,
  );
  if (!suffices(access)) {
    return yield* new AgentAccessError({
      message: `Agent ${agentId}: insufficient access (${access})`,
      agentId,
    });
  }
});

/** Also locks the chat until the transaction ends. */
export const requireLifecycleAuthority = Effect.fn(
  "zero-mutators.agents.requireLifecycleAuthority",
)(function* (agentId: string, action: ChatAction) {
  const { ctx } = yield* ZeroMutatorEnvironment;
  const agent = yield* loadAgent(
    agentId,
    `${AGENT_WITH_GRANT} for update of a`,
    `Failed to verify agent lifecycle authority for ${agentId}`,
  );
  const decision = decideAgentLifecycleAction({ action, permissions: ctx.permissions, agent });
  if (!decision.allowed) {
    return yield* new AgentAccessError({
      message: chatDenialMessage(action, decision.denial)!,
      agentId,
    });
  }
  if (decision.isOverride) {
    yield* tryServerStep(`Failed to record admin authority override for agent ${agentId}`, (tx) =>
      recordAuthorityOverride(
        tx,
        ctx,
        { subjectType: "agent", subjectId: agentId },
        {
          action: `agents.${action}Agent`,
          ordinaryAuthority: "agent_owner",
          overrideAuthority: decision.resolvedAuthority,
          targetOwnerUserId: agent.userId,
        },
      ),
    );
  }
});

const AGENT_WITH_GRANT = `
  select a.user_id as "userId", a.share_scope as "shareScope", a.org_access as "orgAccess",
    a.archived_at is not null as "isArchived", g.access as "grantAccess"
  from agents a
  left join agent_user_access g on g.agent_id = a.id and g.organization_id = $2 and g.user_id = $3
  where a.id = $1 and a.organization_id = $2`;

interface AgentRow extends Sharing {
  readonly userId: string;
  readonly isArchived: boolean;
  readonly grantAccess: AccessLevel | null;
}

const loadAgent = Effect.fnUntraced(function* (
  agentId: string,
  statement: string,
  failure: string,
) {
  const { userId, orgId } = (yield* ZeroMutatorEnvironment).ctx;
  const agent = yield* tryServerStep(failure, (tx) =>
    findById<AgentRow>(tx, statement, [agentId, orgId, userId]),
  );
  if (!agent) {
    return yield* new AgentAccessError({ message: `Agent ${agentId} not found`, agentId });
  }
  const userGrant = agent.grantAccess && { userId, access: agent.grantAccess };
  return { ...agent, access: resolveAgentAccess({ actorUserId: userId, agent, userGrant }) };
});

export class AgentAccessError extends Schema.TaggedError<AgentAccessError>()("AgentAccessError", {
  message: Schema.String,
  agentId: Schema.String,
}) {
  get details() {
    return authorizationDeniedDetails(this._tag);
  }
}
