/**
 * Chats, which are stored as agents: their messages and access rows, the presets they start from
 * and the automations that start them.
 */
import { boolean, json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

export const agents = syncedTable("agents", {
  id: string(),
  userId: string(),
  title: string(),
  /** "pending", "starting", "running", "completed", "failed", "stopped" or "archived" */
  status: string().optional(),
  archivedAt: number().optional(),
  archivedBy: string().optional(),
  preArchiveStatus: string().optional(),
  mode: string().optional(),
  audience: string().optional(),
  planMode: string().optional(),
  /** "public": other members see the chat among the chats of its preset. */
  visibility: string().optional(),
  /** "organization" or null: shared with the whole organisation. */
  shareScope: string().optional(),
  orgAccess: string().optional(),
  todos: json().optional(),
  assumptions: json().optional(),
  /** `localExecution` and `devWorktree` decide which desktop runs a pending agent. */
  metadata: json().optional(),
  executionReservation: json().optional(),
  podName: string().optional(),
  namespace: string().optional(),
  cluster: string().optional(),
  flowId: string().optional(),
  presetId: string().optional(),
  triggerRuleId: string().optional(),
  triggerRuleStableId: string().optional(),
  triggerEventId: string().optional(),
  triggerEventType: string().optional(),
  /** Set on every automation run; "manual_test" on a manual test run. */
  automationRunSource: string().optional(),
  automationKey: string().optional(),
  automationCapabilityKey: string().optional(),
  currentLeafMessageId: string().optional(),
  activeTurnId: string().optional(),
  parentAgentId: string().optional(),
  projectId: string().optional(),
  startedAt: number().optional(),
  completedAt: number().optional(),
  failureReason: string().optional(),
  runtimeStatus: json().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const agentMessages = syncedTable("agentMessages", {
  id: string(),
  agentId: string(),
  parentMessageId: string().optional(),
  role: string(),
  parts: json(),
  attachments: json().optional(),
  metadata: json().optional(),
  ordinal: number(),
  createdAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const agentUserAccess = syncedTable("agentUserAccess", {
  id: string(),
  agentId: string(),
  userId: string(),
  /** "edit": the user may edit the chat. Any other value only allows reading it. */
  access: string(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const agentPresets = syncedTable("agentPresets", {
  id: string(),
  stableId: string().optional(),
  name: string(),
  description: string().optional(),
  category: string().optional(),
  icon: string().optional(),
  color: string().optional(),
  config: json().optional(),
  projectId: string().optional(),
  /** Sorted as text, so "100" comes before "20". */
  sortOrder: string().optional(),
  isActive: boolean().optional(),
  defaultIsActive: boolean().optional(),
  createdBy: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const automationTriggerRules = syncedTable("automationTriggerRules", {
  id: string(),
  name: string(),
  enabled: boolean().optional(),
  defaultEnabled: boolean().optional(),
  triggerType: string(),
  triggerConfig: json().optional(),
  filters: json().optional(),
  overlapPolicy: string().optional(),
  runAsStrategy: string().optional(),
  runAsUserId: string().optional(),
  presetId: string(),
  temporalScheduleId: string().optional(),
  category: string().optional(),
  stableId: string().optional(),
  displayMode: string().optional(),
  gate: json().optional(),
  notificationChannels: json().optional(),
  createdBy: string(),
  sourceUpdatedAt: number(),
  createdAt: number(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");
