/**
 * The operations on an agent: its record, runs and messages, its requests to people, its creation,
 * automations, sub-agents and files.
 */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { AgentCallError, AgentRpcError, TriggerEventNotFoundError } from "../errors.ts";
import {
  AgentContextItem,
  AgentContextItemRef,
  AgentRuntimeType,
  RequestedSkill,
  RuntimeRequestSource,
} from "../records/agent-creation.ts";
import {
  AgentAudience,
  AgentExecutionBootstrap,
  AgentPlanMode,
  AgentRecord,
  AgentStatus,
  FinalAgentStatus,
} from "../records/agents.ts";
import {
  AgentNodeSummary,
  AgentVisualizationSummary,
  ArtifactSnapshot,
  DagSnapshot,
  ReportSnapshot,
} from "../records/analysis-graph.ts";
import {
  AutomationScriptEffects,
  AutomationScriptRun,
  AutomationScriptVersion,
  AutomationSummary,
  FullAutomationScriptVersion,
  TriggerEvent,
} from "../records/automations.ts";
import { AgentChatMessage } from "../records/chat-messages.ts";
import {
  AutomationOwnerEmailDraftClaim,
  EmailApprovalRequest,
  EmailSendCapability,
  EmailTemplateValues,
  OrgEmailDraft,
  RegisteredEmailTemplate,
} from "../records/emails.ts";
import {
  AgentId,
  AnyJson,
  boundedText,
  list,
  mapOf,
  NonEmptyText,
  nullable,
  optional,
  PositiveInt,
} from "../records/fields.ts";
import { FirstTextResponseEvent } from "../records/first-text.ts";
import { InvestigationContext } from "../records/investigation-evidence.ts";
import {
  ChatResponseReviewConfig,
  ResponseCompletionRepairMessage,
  ResponseReviewKind,
  ResponseReviewMode,
  ResponseReviewVerdict,
} from "../records/response-reviews.ts";
import { SessionSnapshotOutcome } from "../records/session-snapshots.ts";
import { AgentAssumption, AgentTodo } from "../records/todos.ts";
import { TokenUsageEvent, TokenUsageMetadata } from "../records/token-usage.ts";

/** Results are never requested for an archived agent, so `archived` is missing here. */
const unarchivedStatus = AgentStatus.pipe(
  Schema.pickLiteral("pending", "starting", "running", "completed", "failed", "stopped"),
);

/**
 * A plain object of fields rather than a `Schema.Struct`, because `Rpc.make` builds the payload
 * struct from such fields. `RunAutomation`, `RunAutomationEmailPreview` and
 * `RunAutomationPrivateTest` share it, so a field added or made required here changes the input of
 * all three. `dryRun` has no default: when the key is left out, the handler receives no value and
 * has to decide itself what that means. `StartAutomationScriptRun` differs in this, as it requires
 * an explicit true or false. `PreviewAutomationEmail` shares only the result below, since it
 * starts from a `runAgentId` and not from an automation.
 */
const automationRun = { automationId: Schema.String, dryRun: optional(Schema.Boolean) };
/**
 * The answer of the four calls that start a workflow: the three built on `automationRun`, and
 * `PreviewAutomationEmail`. It carries an id and no outcome, so success here does not tell the
 * caller that the work has finished or went well. A workflow that is already running is reported
 * through the flag in a successful answer and not through the error channel, so a caller that must
 * know whether this call started the work has to read `alreadyRunning`. Both keys are required, so
 * false must be sent explicitly.
 */
const startedWorkflow = Schema.Struct({
  workflowId: Schema.String,
  alreadyRunning: Schema.Boolean,
});

/** A script may use only the effects that it declares, and none by default. */
const scriptEffects = Schema.optionalWith(AutomationScriptEffects, {
  // Fills in the whole key only. A payload without `effects` decodes to four empty lists, so the
  // handler of `AttachAutomationScript` always receives an object. A payload with `effects: { api:
  // [] }` does not get the other three lists from here; `AutomationScriptEffects` alone decides
  // whether it is valid. Null is not replaced either and is checked against that schema. The
  // default is a function so that each decode gets its own arrays, and a change to one result
  // cannot leak into the next. A new required list in `AutomationScriptEffects` has to be added
  // here too.
  default: () => ({ sources: [], api: [], mcp: [], state: [] }),
});

/**
 * Several calls pass values on to later ones. An e-mail batch starts with
 * `BeginAgentEmailBatchImport`, whose `preparationId` and `nextChunkNumber` feed
 * `AppendAgentEmailBatchChunk`; each answer gives the next number and a `canonicalRowDigest`,
 * which `FinalizeAgentEmailBatchImport` takes with the row count. `RequestAgentEmailBatchApproval`
 * then turns the `preparationId` into the `batchId` for status queries. Likewise,
 * `StartAutomationScriptRun` returns the `scriptRunId` used to upload, complete, report and read
 * that run. Cursors in answers are nullable but optional in requests, so a null cursor must be
 * left out, not sent back. Only `GetTriggerEvent` adds a separate not-found error to its error
 * type.
 */
export const AgentLifecycleRpcGroup = RpcGroup.make(
  // Agent, status and messages
  Rpc.make("GetAgentById", {
    payload: { agentId: AgentId },
    success: AgentRecord,
    error: AgentCallError,
  }),
  Rpc.make("BeginAgentExecution", {
    payload: { includeRuntimeConfig: optional(Schema.Boolean) },
    success: AgentExecutionBootstrap,
    error: AgentCallError,
  }),
  Rpc.make("GetTriggerEvent", {
    payload: { eventId: Schema.String },
    success: TriggerEvent,
    error: Schema.Union(TriggerEventNotFoundError, AgentRpcError),
  }),
  Rpc.make("UpdateAgentStatus", {
    payload: { agentId: AgentId, status: AgentStatus, failureReason: optional(Schema.String) },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("UpdateAgentStatusAndSaveMessages", {
    payload: {
      agentId: AgentId,
      status: FinalAgentStatus,
      messages: list(AgentChatMessage),
      failureReason: optional(Schema.String),
      planMode: optional(AgentPlanMode),
      clearActiveTurnId: optional(Schema.String),
      billingUsage: optional(TokenUsageEvent),
      responseRepairSupported: optional(Schema.Boolean),
      ownerEmailDraftSupported: optional(Schema.Boolean),
    },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("ClaimAutomationOwnerEmailDraft", {
    payload: { agentId: AgentId, targetMessageId: Schema.String, claimId: Schema.String },
    success: AutomationOwnerEmailDraftClaim,
    error: AgentRpcError,
  }),
  Rpc.make("FinishAutomationOwnerEmailDraft", {
    payload: {
      agentId: AgentId,
      targetMessageId: Schema.String,
      claimId: Schema.String,
      draft: optional(OrgEmailDraft),
    },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("GetChatResponseReviewConfig", {
    payload: { agentId: AgentId, turnId: optional(Schema.String) },
    success: ChatResponseReviewConfig,
    error: AgentRpcError,
  }),
  Rpc.make("FinishAgentResponseReview", {
    payload: {
      agentId: AgentId,
      turnId: Schema.String,
      targetMessageId: Schema.String,
      unavailable: optional(Schema.Boolean),
    },
    success: nullable(ResponseCompletionRepairMessage),
    error: AgentRpcError,
  }),
  Rpc.make("SaveAgentReview", {
    payload: {
      agentId: AgentId,
      targetMessageId: NonEmptyText,
      contextLeafMessageId: NonEmptyText,
      turnId: NonEmptyText,
      kind: ResponseReviewKind,
      mode: ResponseReviewMode,
      verdict: ResponseReviewVerdict,
      reason: boundedText(1, 1_000),
      model: NonEmptyText,
      promptVersion: NonEmptyText,
    },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("AutoGenerateAgentTitle", {
    payload: { agentId: AgentId },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("UpdateAgentTitle", {
    payload: { agentId: AgentId, title: Schema.String },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("PostAgentSlackSummary", {
    payload: { agentId: AgentId, summary: Schema.String, visualizationId: optional(Schema.UUID) },
    success: Schema.Boolean,
    error: AgentCallError,
  }),
  Rpc.make("GetInvestigationContext", {
    payload: { investigationId: Schema.UUID, sequence: PositiveInt },
    success: nullable(InvestigationContext),
    error: AgentRpcError,
  }),
  Rpc.make("GetAgentMessages", {
    payload: { agentId: AgentId },
    success: list(AgentChatMessage),
    error: AgentCallError,
  }),
  Rpc.make("SaveAgentMessages", {
    payload: { agentId: AgentId, messages: list(AgentChatMessage) },
    success: Schema.Boolean,
    error: AgentCallError,
  }),
  Rpc.make("RecordAgentFirstTextResponse", {
    payload: FirstTextResponseEvent,
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("RecordAgentSessionSnapshotOutcome", {
    payload: SessionSnapshotOutcome,
    success: Schema.Boolean,
    error: AgentRpcError,
  }),

  // To-dos and assumptions
  Rpc.make("GetAgentTodos", {
    payload: { agentId: AgentId },
    success: list(AgentTodo),
    error: AgentCallError,
  }),
  Rpc.make("SaveAgentTodos", {
    payload: { agentId: AgentId, todos: list(AgentTodo) },
    success: Schema.Boolean,
    error: AgentCallError,
  }),
  Rpc.make("GetAgentAssumptions", {
    payload: { agentId: AgentId },
    success: list(AgentAssumption),
    error: AgentCallError,
  }),
  Rpc.make("SaveAgentAssumptions", {
    payload: { agentId: AgentId, assumptions: list(AgentAssumption) },
    success: Schema.Boolean,
    error: AgentCallError,
  }),

  // E-mail approvals and batches
  Rpc.make("RequestAgentEmailSendApproval", {
    payload: {
      agentId: AgentId,
      recipientEmail: Schema.String,
      recipientName: optional(Schema.String),
      subject: Schema.String,
      body: Schema.String,
      toolCallId: optional(NonEmptyText),
    },
    success: EmailApprovalRequest,
    error: AgentCallError,
  }),
  Rpc.make("ListAgentEmailTemplates", {
    payload: { agentId: AgentId },
    success: list(RegisteredEmailTemplate),
    error: AgentCallError,
  }),
  Rpc.make("RequestRegisteredEmailApproval", {
    payload: {
      agentId: AgentId,
      templateId: Schema.String,
      templateVersion: Schema.String,
      recipientEmail: Schema.String,
      recipientName: optional(Schema.String),
      values: EmailTemplateValues,
      toolCallId: optional(NonEmptyText),
    },
    success: EmailApprovalRequest,
    error: AgentCallError,
  }),
  Rpc.make("BeginAgentEmailBatchImport", {
    payload: {
      agentId: AgentId,
      nodeRunId: Schema.UUID,
      sourceFilename: Schema.String,
      sourceCsvSha256: Schema.String,
      rowCount: Schema.JsonNumber,
      fields: list(Schema.String),
      templateId: Schema.String,
      templateVersion: Schema.String,
      toolCallId: optional(NonEmptyText),
    },
    success: Schema.Struct({
      preparationId: Schema.String,
      nextChunkNumber: Schema.JsonNumber,
      canonicalRowDigest: Schema.String,
      alreadyCreated: Schema.Boolean,
    }),
    error: AgentCallError,
  }),
  Rpc.make("AppendAgentEmailBatchChunk", {
    payload: {
      agentId: AgentId,
      preparationId: Schema.String,
      chunkNumber: Schema.JsonNumber,
      errorOffset: optional(Schema.JsonNumber),
      rows: list(
        Schema.Struct({
          rowNumber: Schema.JsonNumber,
          recipientEmail: Schema.String,
          recipientName: optional(Schema.String),
          values: EmailTemplateValues,
        }),
      ),
    },
    success: Schema.Struct({
      accepted: Schema.Boolean,
      nextChunkNumber: Schema.JsonNumber,
      canonicalRowDigest: Schema.String,
      totalErrors: Schema.JsonNumber,
      errors: list(
        Schema.Struct({
          rowNumber: Schema.JsonNumber,
          field: Schema.String,
          message: Schema.String,
        }),
      ),
      nextErrorOffset: nullable(Schema.JsonNumber),
    }),
    error: AgentCallError,
  }),
  Rpc.make("FinalizeAgentEmailBatchImport", {
    payload: {
      agentId: AgentId,
      preparationId: Schema.String,
      rowCount: Schema.JsonNumber,
      canonicalRowDigest: Schema.String,
    },
    success: Schema.Struct({
      preparationId: Schema.String,
      rowCount: Schema.JsonNumber,
      templateId: Schema.String,
      templateVersion: Schema.String,
      alreadyReady: Schema.Boolean,
    }),
    error: AgentCallError,
  }),
  Rpc.make("ListAgentEmailBatchRecipients", {
    payload: {
      agentId: AgentId,
      preparationId: Schema.String,
      cursor: optional(Schema.JsonNumber),
      pageSize: optional(Schema.JsonNumber),
      search: optional(Schema.String),
    },
    success: Schema.Struct({
      preparationId: Schema.String,
      total: Schema.JsonNumber,
      rows: list(
        Schema.Struct({
          rowNumber: Schema.JsonNumber,
          recipientEmail: Schema.String,
          recipientName: nullable(Schema.String),
          values: EmailTemplateValues,
          subject: Schema.String,
        }),
      ),
      nextCursor: nullable(Schema.JsonNumber),
    }),
    error: AgentCallError,
  }),
  Rpc.make("RequestAgentEmailBatchApproval", {
    payload: { agentId: AgentId, preparationId: Schema.String, toolCallId: optional(NonEmptyText) },
    success: Schema.Struct({
      status: Schema.Literal("approval_required"),
      batchId: Schema.String,
      workItemId: Schema.String,
      tasksUrl: Schema.String,
      recipientCount: Schema.JsonNumber,
      alreadyCreated: Schema.Boolean,
    }),
    error: AgentCallError,
  }),
  Rpc.make("GetAgentEmailBatchStatus", {
    payload: {
      agentId: AgentId,
      batchId: Schema.String,
      failureCursor: optional(Schema.JsonNumber),
      pageSize: optional(Schema.JsonNumber),
    },
    success: Schema.Struct({
      batchId: Schema.String,
      asOf: Schema.String,
      totalFrozen: Schema.JsonNumber,
      materialized: Schema.JsonNumber,
      queued: Schema.JsonNumber,
      processing: Schema.JsonNumber,
      providerAccepted: Schema.JsonNumber,
      delivered: Schema.JsonNumber,
      terminalFailure: Schema.JsonNumber,
      uncertain: Schema.JsonNumber,
      lastDispatchBlockedReason: nullable(Schema.String),
      failures: list(Schema.Struct({ rowNumber: Schema.JsonNumber, reason: Schema.String })),
      nextFailureCursor: nullable(Schema.JsonNumber),
    }),
    error: AgentCallError,
  }),
  Rpc.make("GetAgentEmailSendCapability", {
    payload: { agentId: AgentId },
    success: EmailSendCapability,
    error: AgentCallError,
  }),

  // Viewer agents and shutdown
  Rpc.make("GetViewerAgentSessionCount", {
    payload: { agentId: AgentId },
    success: Schema.Struct({
      count: Schema.JsonNumber,
      lastActiveSession: optional(Schema.String),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("ScaleDownViewerAgent", {
    payload: { agentId: AgentId },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("ShutdownAgent", {
    payload: {
      agentId: AgentId,
      status: FinalAgentStatus,
      failureReason: optional(Schema.String),
      activeTurnId: optional(Schema.String),
    },
    success: Schema.Struct({
      statusUpdated: Schema.Boolean,
      leaseReleased: Schema.Boolean,
      leaseOwnedByCaller: Schema.Boolean,
    }),
    error: AgentRpcError,
  }),

  // Integrations, cache keys and capabilities
  Rpc.make("GetActiveIntegrations", {
    payload: {},
    success: Schema.Struct({
      slack: Schema.Boolean,
      notion: Schema.Boolean,
      github: Schema.Boolean,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("GetUpstreamCacheKeys", {
    payload: { nodeIds: list(Schema.UUID) },
    success: list(Schema.String),
    error: AgentRpcError,
  }),
  Rpc.make("GetAgentExecutionCapabilities", {
    payload: {},
    success: Schema.Struct({ automaticRepairDisabled: Schema.Boolean }),
    error: AgentRpcError,
  }),

  // Agent creation and presets
  Rpc.make("CreateAgent", {
    payload: {
      prompt: Schema.String,
      title: optional(Schema.String),
      parentAgentId: optional(AgentId),
      flowId: optional(Schema.String),
      presetId: optional(Schema.String),
      presetStableId: optional(Schema.String),
      agentType: optional(AgentRuntimeType),
      runtimeRequestSource: optional(RuntimeRequestSource),
      audience: optional(AgentAudience),
      analyticalDatabaseId: Schema.UUID,
      planMode: optional(AgentPlanMode),
      automaticRepair: optional(Schema.Literal("disabled")),
      modelOverride: optional(Schema.String),
      selectedContextItems: optional(list(AgentContextItem)),
      requestedSkills: optional(list(RequestedSkill)),
    },
    success: Schema.Struct({ agentId: Schema.String }),
    error: AgentCallError,
  }),
  Rpc.make("ContinueAgent", {
    payload: { agentId: AgentId, prompt: Schema.String },
    success: Schema.Struct({
      agentId: Schema.String,
      turnId: Schema.String,
      status: Schema.Literal("starting", "running"),
    }),
    error: AgentCallError,
  }),
  Rpc.make("SpawnLocalAgent", {
    payload: {
      prompt: Schema.String,
      presetId: optional(Schema.String),
      presetStableId: optional(Schema.String),
      analyticalDatabaseId: Schema.UUID,
      devWorktreeOverride: Schema.String,
    },
    success: Schema.Struct({ agentId: Schema.String }),
    error: AgentRpcError,
  }),
  Rpc.make("ResolveContextItems", {
    payload: { items: list(AgentContextItemRef), analyticalDatabaseId: optional(Schema.UUID) },
    success: Schema.Struct({ items: list(AgentContextItem) }),
    error: AgentRpcError,
  }),
  Rpc.make("ListAgentPresets", {
    payload: { includeInactive: optional(Schema.Boolean) },
    success: Schema.Struct({
      presets: list(
        Schema.Struct({
          id: Schema.String,
          stableId: optional(Schema.String),
          name: Schema.String,
          description: optional(Schema.String),
          category: Schema.String,
          isActive: Schema.Boolean,
          sortOrder: Schema.String,
        }),
      ),
    }),
    error: AgentRpcError,
  }),

  // Automations and their scripts
  Rpc.make("ListAutomations", {
    payload: {
      automationId: optional(Schema.String),
      includeInactive: optional(Schema.Boolean),
      includeConfig: optional(Schema.Boolean),
    },
    success: Schema.Struct({ automations: list(AutomationSummary) }),
    error: AgentRpcError,
  }),
  Rpc.make("AttachAutomationScript", {
    payload: {
      automationId: Schema.String,
      source: Schema.String,
      effects: scriptEffects,
      inputSchema: AnyJson,
      outcomeSchema: AnyJson,
      provenance: Schema.Struct({
        createdBy: Schema.Literal("human", "agent"),
        promptSha256: optional(Schema.String),
      }),
    },
    success: Schema.Struct({
      scriptId: Schema.String,
      versionId: Schema.String,
      version: Schema.JsonNumber,
      created: Schema.Boolean,
      sourceSha256: Schema.String,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("ListAutomationScripts", {
    payload: { automationId: Schema.String },
    success: Schema.Struct({
      script: optional(
        Schema.Struct({
          id: Schema.String,
          automationId: Schema.String,
          currentVersionId: optional(Schema.String),
          versions: list(AutomationScriptVersion),
        }),
      ),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("GetAutomationScript", {
    payload: { automationId: Schema.String, version: optional(Schema.JsonNumber) },
    success: Schema.Struct({
      scriptId: Schema.String,
      automationId: Schema.String,
      currentVersionId: optional(Schema.String),
      version: FullAutomationScriptVersion,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("GetAutomationState", {
    payload: { automationId: Schema.String, key: Schema.String },
    success: Schema.Struct({ value: optional(AnyJson) }),
    error: AgentRpcError,
  }),
  Rpc.make("SetAutomationState", {
    payload: {
      automationId: Schema.String,
      key: Schema.String,
      value: AnyJson,
      updatedByRunId: optional(Schema.String),
    },
    success: Schema.Struct({ updatedAt: Schema.String }),
    error: AgentRpcError,
  }),
  Rpc.make("AppendAutomationState", {
    payload: {
      automationId: Schema.String,
      key: Schema.String,
      value: AnyJson,
      updatedByRunId: optional(Schema.String),
    },
    success: Schema.Struct({ value: list(AnyJson), updatedAt: Schema.String }),
    error: AgentRpcError,
  }),
  Rpc.make("StartAutomationScriptRun", {
    payload: {
      automationId: Schema.String,
      scriptVersionId: Schema.String,
      dryRun: Schema.Boolean,
      automationRunId: optional(Schema.String),
      agentId: optional(Schema.String),
    },
    success: Schema.Struct({ scriptRunId: Schema.String, dryRun: Schema.Boolean }),
    error: AgentRpcError,
  }),
  Rpc.make("PresignAutomationOutcomeUpload", {
    payload: { scriptRunId: Schema.String },
    success: Schema.Struct({
      uploadUrl: Schema.String,
      outcomeUri: Schema.String,
      storageKey: Schema.String,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("CompleteAutomationScriptRun", {
    payload: { scriptRunId: Schema.String, rows: optional(list(mapOf(AnyJson))) },
    success: Schema.Struct({
      outcomeUri: Schema.String,
      outcomeDigest: Schema.String,
      rowsNodeRunId: optional(Schema.String),
      outputTableName: optional(Schema.String),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("ReportAutomationScriptRunCompleted", {
    payload: {
      agentId: Schema.String,
      scriptRunId: Schema.String,
      status: Schema.Literal("succeeded", "failed"),
      outcomeUri: optional(Schema.String),
      outcomeDigest: optional(Schema.String),
      error: optional(Schema.String),
    },
    success: Schema.Struct({ reported: Schema.Boolean }),
    error: AgentRpcError,
  }),
  Rpc.make("ReadAgentScriptFirstRun", {
    payload: {},
    success: Schema.Struct({
      run: optional(
        Schema.Struct({
          scriptRunId: Schema.String,
          status: Schema.Literal("succeeded", "failed"),
        }),
      ),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("ReadAutomationScriptRun", {
    payload: { scriptRunId: Schema.String },
    success: Schema.Struct({
      run: Schema.Struct({
        scriptRunId: Schema.String,
        automationId: Schema.String,
        scriptVersionId: Schema.String,
        status: Schema.String,
        outcomeUri: optional(Schema.String),
        outcomeDigest: optional(Schema.String),
        rowsNodeRunId: optional(Schema.String),
        outputTableName: optional(Schema.String),
        error: optional(Schema.String),
      }),
      document: optional(AutomationScriptRun),
      documentBytes: optional(Schema.JsonNumber),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("PresignAutomationOutcomeDownload", {
    payload: { scriptRunId: Schema.String },
    success: Schema.Struct({ downloadUrl: Schema.String }),
    error: AgentRpcError,
  }),
  Rpc.make("RunAutomation", {
    payload: automationRun,
    success: startedWorkflow,
    error: AgentRpcError,
  }),
  Rpc.make("RunAutomationEmailPreview", {
    payload: automationRun,
    success: startedWorkflow,
    error: AgentRpcError,
  }),
  Rpc.make("RunAutomationPrivateTest", {
    payload: automationRun,
    success: startedWorkflow,
    error: AgentRpcError,
  }),
  Rpc.make("PreviewAutomationEmail", {
    payload: {
      runAgentId: Schema.UUID,
      draftRevision: optional(boundedText(1, 64).pipe(Schema.pattern(/^[a-z0-9][a-z0-9-]*$/))),
    },
    success: startedWorkflow,
    error: AgentRpcError,
  }),
  Rpc.make("ManageAgentPreset", {
    payload: {
      action: Schema.Literal("create", "update"),
      presetId: optional(Schema.String),
      name: optional(Schema.String),
      description: optional(nullable(Schema.String)),
      icon: optional(nullable(Schema.String)),
      color: optional(nullable(Schema.String)),
      config: optional(AnyJson),
      projectId: optional(nullable(Schema.String)),
    },
    success: Schema.Struct({ presetId: Schema.String, name: Schema.String }),
    error: AgentRpcError,
  }),
  Rpc.make("ManageAutomationTriggerRule", {
    payload: {
      action: Schema.Literal("create", "update", "toggle", "delete"),
      ruleId: optional(Schema.String),
      presetId: optional(Schema.UUID),
      triggerType: optional(Schema.Literal("cron", "slack", "github", "internal")),
      name: optional(Schema.String),
      triggerConfig: optional(AnyJson),
      filters: optional(AnyJson),
      enabled: optional(Schema.Boolean),
      notificationChannels: optional(list(Schema.Literal("in_app", "email"))),
    },
    success: Schema.Struct({
      ruleId: Schema.String,
      presetId: optional(Schema.String),
      automationName: optional(Schema.String),
      deleted: optional(Schema.Boolean),
    }),
    error: AgentRpcError,
  }),

  // Sub-agents and results
  Rpc.make("SpawnSubAgent", {
    payload: {
      parentAgentId: AgentId,
      prompt: Schema.String,
      presetId: optional(Schema.String),
      presetStableId: optional(Schema.String),
      agentType: optional(AgentRuntimeType),
      runtimeRequestSource: optional(RuntimeRequestSource),
      audience: optional(AgentAudience),
      analyticalDatabaseId: Schema.UUID,
      planMode: optional(AgentPlanMode),
    },
    success: Schema.Struct({ subAgentId: Schema.String }),
    error: AgentCallError,
  }),
  Rpc.make("GetSubAgentResult", {
    payload: { subAgentId: AgentId },
    success: Schema.Struct({
      status: unarchivedStatus,
      summary: optional(Schema.String),
      nodes: optional(list(AgentNodeSummary)),
      visualizations: optional(list(AgentVisualizationSummary)),
    }),
    error: AgentCallError,
  }),
  Rpc.make("CreateMirroredSubAgent", {
    payload: {
      title: Schema.String,
      prompt: Schema.String,
      parentSessionId: optional(Schema.String),
      subtaskToolCallId: optional(Schema.String),
    },
    success: Schema.Struct({ subAgentId: Schema.String }),
    error: AgentCallError,
  }),
  Rpc.make("FinalizeMirroredSubAgent", {
    payload: {
      agentId: AgentId,
      status: FinalAgentStatus,
      messages: list(AgentChatMessage),
      failureReason: optional(Schema.String),
      opencodeSessionId: optional(Schema.String),
      taskToolCallId: optional(Schema.String),
    },
    success: Schema.Boolean,
    error: AgentCallError,
  }),
  Rpc.make("GetAgentResult", {
    payload: { agentId: AgentId },
    success: Schema.Struct({
      status: unarchivedStatus,
      summary: optional(Schema.String),
      completionPending: optional(Schema.Boolean),
      nodes: optional(list(AgentNodeSummary)),
      visualizations: optional(list(AgentVisualizationSummary)),
    }),
    error: AgentCallError,
  }),
  Rpc.make("GetCliAgentWorkdirSnapshot", {
    payload: { agentId: AgentId, flowId: Schema.String },
    success: Schema.Struct({
      dag: DagSnapshot,
      reports: list(ReportSnapshot),
      artifacts: list(ArtifactSnapshot),
    }),
    error: AgentCallError,
  }),

  // Session storage, files, tokens and usage
  Rpc.make("GetAgentSessionUploadUrls", {
    payload: { agentId: AgentId, blobDigests: list(Schema.String) },
    success: Schema.Struct({
      manifestUploadUrl: Schema.String,
      uploads: list(Schema.Struct({ sha256: Schema.String, uploadUrl: Schema.String })),
      alreadyStored: list(Schema.String),
      requiredHeaders: mapOf(Schema.String),
    }),
    error: AgentCallError,
  }),
  Rpc.make("PruneAgentSessionBlobs", {
    payload: { agentId: AgentId, retainedDigests: list(Schema.String) },
    success: Schema.Struct({ deleted: Schema.JsonNumber, retained: Schema.JsonNumber }),
    error: AgentCallError,
  }),
  Rpc.make("GetAgentSessionDownloadUrls", {
    payload: { agentId: AgentId },
    success: Schema.Struct({
      manifestDownloadUrl: nullable(Schema.String),
      blobs: list(Schema.Struct({ sha256: Schema.String, downloadUrl: Schema.String })),
    }),
    error: AgentCallError,
  }),
  Rpc.make("GetFileDownloadUrl", {
    payload: { fileId: Schema.UUID },
    success: Schema.Struct({
      downloadUrl: Schema.String,
      fileName: Schema.String,
      fileSize: Schema.JsonNumber,
    }),
    error: AgentCallError,
  }),
  Rpc.make("RefreshAgentJWT", {
    payload: { agentId: AgentId, llmProxyToken: optional(Schema.String) },
    success: Schema.Struct({
      token: Schema.String,
      llmProxyToken: optional(Schema.String),
      expiresAt: Schema.String,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("PostLinearActivity", {
    payload: {
      linearOrganizationId: Schema.String,
      agentSessionId: Schema.String,
      activityType: Schema.Literal("thought", "action", "response", "error"),
      body: Schema.String,
    },
    success: Schema.Struct({ success: Schema.Boolean }),
    error: AgentRpcError,
  }),
  Rpc.make("ReportTokenUsage", {
    payload: {
      usageType: Schema.Literal("ai_tokens"),
      quantity: Schema.JsonNumber,
      metadata: optional(TokenUsageMetadata),
    },
    success: Schema.Struct({ success: Schema.Boolean }),
    error: AgentRpcError,
  }),
);
