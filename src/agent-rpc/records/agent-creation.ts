/**
 * The data with which an agent is created: its runtime, its preset, and the requested context and
 * skills.
 */
import { Schema } from "effect";
import { MODEL_SELECTION_SOURCES } from "../../shared/agent-request-sources.ts";
import { AgentAudience, AgentPlanMode } from "./agents.ts";
import { AnyJson, list, optional } from "./fields.ts";

export const AgentRuntimeType = Schema.Literal("cli-agent", "local-agent", "code-indexer");
export type AgentRuntimeType = typeof AgentRuntimeType.Type;

/** How the runtime was chosen. */
export const RuntimeRequestSource = Schema.Literal(...MODEL_SELECTION_SOURCES);
export type RuntimeRequestSource = typeof RuntimeRequestSource.Type;

export const AgentContextItemType = Schema.Literal(
  "dataset",
  "metric",
  "query",
  "report",
  "artifact",
  "file",
  "notion",
  "linear",
  "google-drive",
  "image",
  "repository",
  "looker",
);
export type AgentContextItemType = typeof AgentContextItemType.Type;

export const AgentContextItem = Schema.Struct({
  id: Schema.String,
  type: AgentContextItemType,
  title: Schema.String,
  description: optional(Schema.String),
  metadata: optional(AnyJson),
  disabled: optional(Schema.Boolean),
});
export type AgentContextItem = typeof AgentContextItem.Type;

export const AgentContextItemRef = Schema.Struct({
  type: AgentContextItemType,
  identifier: Schema.String,
});
export type AgentContextItemRef = typeof AgentContextItemRef.Type;

export const RequestedSkill = Schema.Struct({ id: Schema.String, displayName: Schema.String });
export type RequestedSkill = typeof RequestedSkill.Type;

export const AgentPresetConfig = Schema.Struct({
  presetId: optional(Schema.String),
  presetName: optional(Schema.String),
  systemPrompt: optional(Schema.String),
  defaultAudience: optional(AgentAudience),
  defaultPlanMode: optional(AgentPlanMode),
  toolConfig: optional(
    Schema.Struct({
      enabled: optional(list(Schema.String)),
      disabled: optional(list(Schema.String)),
      settings: optional(AnyJson),
    }),
  ),
});
export type AgentPresetConfig = typeof AgentPresetConfig.Type;
