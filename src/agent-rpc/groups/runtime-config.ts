/**
 * The operations that return the configuration of an agent's runtime. Every turn calls them, so
 * this module is loaded without the other operations. Keep its imports few.
 */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { AgentRpcError } from "../errors.ts";
import { AgentPresetConfig } from "../records/agent-creation.ts";
import { AgentId, list } from "../records/fields.ts";
import {
  CliAgentRuntimeConfigInputs,
  CliSkillAvailability,
  McpAgentConnection,
  OrganizationSettings,
} from "../records/runtime-config-inputs.ts";

export const AgentRuntimeConfigRpcGroup = RpcGroup.make(
  Rpc.make("GetCliAgentRuntimeConfigInputs", {
    payload: { agentId: AgentId },
    success: CliAgentRuntimeConfigInputs,
    error: AgentRpcError,
  }),
  Rpc.make("GetOrganizationSettings", {
    payload: {},
    success: OrganizationSettings,
    error: AgentRpcError,
  }),
  Rpc.make("GetCliSkillAvailability", {
    payload: {},
    success: CliSkillAvailability,
    error: AgentRpcError,
  }),
  Rpc.make("GetAgentPresetConfig", {
    payload: { agentId: AgentId },
    success: AgentPresetConfig,
    error: AgentRpcError,
  }),
  Rpc.make("ListMcpAgentConnections", {
    payload: {},
    success: Schema.Struct({ connections: list(McpAgentConnection) }),
    error: AgentRpcError,
  }),
);
