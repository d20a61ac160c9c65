/** The to-dos and assumptions that an agent keeps. Both are always saved as complete lists. */
import { Schema } from "effect";
import { optional } from "./fields.ts";

export const AgentTodo = Schema.Struct({
  id: Schema.String,
  content: Schema.String,
  status: Schema.Literal("pending", "in_progress", "completed", "cancelled"),
  timestamp: Schema.String,
  turnIndex: Schema.JsonNumber,
  priority: optional(Schema.Literal("high", "medium", "low")),
  /** "opencode" if the to-do comes from the list of the agent runtime itself. */
  source: optional(Schema.Literal("agent", "opencode")),
});
export type AgentTodo = typeof AgentTodo.Type;

export const AgentAssumption = Schema.Struct({
  id: Schema.String,
  content: Schema.String,
  status: Schema.Literal("active", "confirmed", "rejected", "superseded"),
  timestamp: Schema.String,
  turnIndex: Schema.JsonNumber,
  rationale: optional(Schema.String),
  source: optional(Schema.Literal("opencode")),
});
export type AgentAssumption = typeof AgentAssumption.Type;
