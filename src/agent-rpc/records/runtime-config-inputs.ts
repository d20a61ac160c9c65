/**
 * The cloud's data about an organisation and an agent, from which the prompts, skills and
 * connections of a run are made.
 */
import { Schema } from "effect";
import { list, mapOf, nullable, optional } from "./fields.ts";

/** A skill as its author saved it. It may exceed the limits of the skill catalogue. */
export const CustomAgentSkillRecord = Schema.Struct({
  id: Schema.String,
  description: optional(Schema.String),
  content: Schema.String,
  invocationMode: optional(Schema.Literal("skill", "command")),
});
export type CustomAgentSkillRecord = typeof CustomAgentSkillRecord.Type;

export const OrganizationSettings = Schema.Struct({
  customInstructions: optional(Schema.String),
  companyDescription: optional(Schema.String),
  /** The user's own skills. Those of the whole organisation are in `orgCustomAgentSkills`. */
  userCustomAgentSkills: list(CustomAgentSkillRecord),
  orgCustomAgentSkills: list(CustomAgentSkillRecord),
  defaultCurrency: optional(Schema.String),
  reportingTimeZone: optional(Schema.String),
});
export type OrganizationSettings = typeof OrganizationSettings.Type;

/** Which integrations the organisation can use, and so which of their skills an agent gets. */
export const CliSkillAvailability = Schema.Struct({
  lark: optional(Schema.Boolean),
  slack: Schema.Boolean,
  notion: Schema.Boolean,
  metabase: Schema.Boolean,
  looker: Schema.Boolean,
  "kelto-email": optional(Schema.Boolean),
  configuredConnectorIds: optional(list(Schema.String)),
});
export type CliSkillAvailability = typeof CliSkillAvailability.Type;

export const AgentPresetInstructions = Schema.Struct({
  presetId: optional(Schema.String),
  presetName: optional(Schema.String),
  systemPrompt: optional(Schema.String),
});
export type AgentPresetInstructions = typeof AgentPresetInstructions.Type;

export const AgentDispatchKind = Schema.Literal("background", "interactive");
export type AgentDispatchKind = typeof AgentDispatchKind.Type;

export const AutomationRunContext = Schema.Struct({
  triggerType: nullable(Schema.Literal("cron", "github", "internal")),
  ownerEmailNotification: Schema.Literal("enabled", "disabled", "unknown"),
});
export type AutomationRunContext = typeof AutomationRunContext.Type;

export const McpContextGateMode = Schema.Literal("off", "shadow", "enforce");
export type McpContextGateMode = typeof McpContextGateMode.Type;

/** An MCP server that the agent may use. */
export const McpAgentConnection = Schema.Struct({
  connectionId: Schema.String,
  grantScope: optional(Schema.Literal("org", "user")),
  serverName: optional(Schema.String),
  url: Schema.String,
  /** HTTP headers for every request to the server, including credentials. */
  headers: mapOf(Schema.String),
  /** Names of the tools that the agent may call. */
  toolAllowlist: optional(list(Schema.String)),
  contextDefaults: optional(mapOf(Schema.String)),
  contextGateMode: optional(McpContextGateMode),
});
export type McpAgentConnection = typeof McpAgentConnection.Type;

export const RestApiConnectionRef = Schema.Struct({
  connectionId: Schema.String,
  name: Schema.String,
  baseUrl: Schema.String,
});
export type RestApiConnectionRef = typeof RestApiConnectionRef.Type;

export const CliAgentRuntimeConfigInputs = Schema.Struct({
  organizationSettings: OrganizationSettings,
  cliSkillAvailability: CliSkillAvailability,
  presetInstructions: AgentPresetInstructions,
  agentDispatchKind: optional(AgentDispatchKind),
  automationRunContext: optional(nullable(AutomationRunContext)),
  mcpConnections: optional(list(McpAgentConnection)),
  webSearch: optional(Schema.Struct({ hosts: list(Schema.String) })),
  restApiConnections: optional(list(RestApiConnectionRef)),
});
export type CliAgentRuntimeConfigInputs = typeof CliAgentRuntimeConfigInputs.Type;
