/**
 * Creates a chat with its first messages. The server decides which runtime runs the chat, and how
 * its result is reviewed.
 */
import type { ReadonlyJSONObject, ReadonlyJSONValue } from "@rocicorp/zero";
import { Schema } from "effect";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { CLIENT_SURFACES, MODEL_SELECTION_SOURCES } from "../../shared/agent-request-sources.ts";
import {
  ZeroMutatorExecutionError,
  authorizationDeniedDetails,
} from "../../shared/mutator-environment.ts";
import type { Mutation } from "../framework/define-mutator.ts";
import {
  anyValue,
  optionalBoolean,
  optionalOneOf,
  optionalText,
  text,
  timestamp,
} from "../framework/fields.ts";
import { requireCreated } from "../framework/own-writers.ts";
import { requirePresetInOrg } from "../guards/agent-presets.ts";
import { rejectForeignTargets } from "../guards/foreign-targets.ts";
import { requireProjectVisible } from "../guards/projects.ts";

export const CreateAgentArgs = Schema.Struct({
  id: text,
  title: text,
  status: Schema.Literal(
    "pending",
    "starting",
    "running",
    "completed",
    "failed",
    "stopped",
    "archived",
  ),
  mode: Schema.Literal("generate", "serve"),
  audience: optionalOneOf(
    "general",
    "executives",
    "data_scientists",
    "product_managers",
    "engineers",
    "sales",
    "wbr_mbr",
  ),
  planMode: optionalOneOf("plan", "build"),
  visibility: optionalOneOf("unlisted", "public"),
  presetId: optionalText,
  automationRunSource: optionalOneOf("trigger", "manual_test"),
  automationKey: optionalText,
  activeTurnId: optionalText,
  projectId: optionalText,
  messages: anyValue,
  metadata: anyValue,
  timestamp,
  isCodeIndexer: optionalBoolean,
  agentType: optionalOneOf("cli-agent", "local-agent", "code-indexer"),
  // The following fields are not stored. The server reads them to decide which runtime runs the
  // chat.
  analyticalDatabaseId: optionalText,
  reportId: optionalText,
  modelOverride: optionalText,
  webSearch: optionalBoolean,
  runtimeRequestSource: optionalOneOf(...MODEL_SELECTION_SOURCES),
  sourceSurface: optionalOneOf(...CLIENT_SURFACES),
});
type Creation = Mutation<typeof CreateAgentArgs.Type>;

type Message = {
  readonly id: string;
  readonly role: string;
  readonly parts: ReadonlyJSONValue;
  readonly metadata?: ReadonlyJSONValue;
};

export async function createAgent(creation: Creation): Promise<void> {
  const { tx, args, ctx } = creation;
  const messages = (Array.isArray(args.messages) ? args.messages : []) as readonly Message[];
  await requireProjectVisible(tx, ctx, args.projectId);
  await requirePresetInOrg(tx, ctx, args.presetId);
  const activeTurnId = args.activeTurnId || messages.findLast(isUserMessage)?.id;
  if (!activeTurnId) {
    throw new CreateAgentActiveTurnError({
      message: "activeTurnId is required when createAgent has no user message id",
    });
  }
  const agentMetadata = metadataOf(creation);
  await rejectForeignTargets(tx, ctx, {
    agentMessages: [activeTurnId, ...messages.map(({ id }) => id)],
  });

  const created = { organizationId: ctx.orgId, createdAt: args.timestamp };
  await tx.mutate.agents.insert({
    id: args.id,
    userId: ctx.userId,
    title: args.title,
    status: args.status,
    mode: args.mode,
    audience: args.audience ?? null,
    planMode: args.planMode ?? null,
    visibility: args.visibility ?? "unlisted",
    presetId: args.presetId ?? null,
    automationRunSource: args.automationRunSource ?? null,
    automationKey: args.automationKey ?? null,
    activeTurnId,
    projectId: args.projectId ?? null,
    metadata: agentMetadata,
    ...created,
    updatedAt: args.timestamp,
  });
  await requireCreated(tx, "agents", args.id);
  for (const [ordinal, { id, role, parts, metadata }] of messages.entries()) {
    const parentMessageId = messages[ordinal - 1]?.id ?? null;
    await tx.mutate.agentMessages.insert({
      id,
      agentId: args.id,
      role,
      parts,
      metadata,
      parentMessageId,
      ordinal,
      ...created,
    });
  }
  await tx.mutate.agents.update({ id: args.id, currentLeafMessageId: messages.at(-1)?.id ?? null });
}

function isUserMessage(message: unknown): boolean {
  return isPlainRecord(message) && message["role"] === "user" && typeof message["id"] === "string";
}

function metadataOf(creation: Creation): ReadonlyJSONObject {
  const { metadata } = creation.args;
  const {
    runtime: _runtime,
    automationCompletionReview: _review,
    ...others
  } = (isPlainRecord(metadata) ? metadata : {}) as ReadonlyJSONObject;
  const runtime = runtimeOf(creation);
  return {
    ...others,
    ...(runtime && { runtime }),
    ...(reviewModeOf(creation) === "repair" && { automationCompletionReview: { mode: "repair" } }),
  };
}

function runtimeOf({ tx, args, ctx }: Creation): string | null | undefined {
  if (tx.location === "client") {
    return args.agentType ?? (args.isCodeIndexer ? "code-indexer" : undefined);
  }
  const decision = ctx.runtimeEligibility?.agentCreate[args.id];
  if (!decision) {
    throw new ZeroMutatorRuntimeEligibilityError({
      message: "Missing runtime eligibility decision for server createAgent mutation",
      reason: "runtime_policy_unavailable",
    });
  }
  const { status, reason = null } = decision;
  if (status === "blocked") {
    throw new ZeroMutatorRuntimeEligibilityError({
      message: `Runtime eligibility blocked createAgent: ${reason}`,
      reason,
    });
  }
  return decision.effectiveRuntime;
}

function reviewModeOf({ tx, args, ctx }: Creation): string | undefined {
  if (tx.location === "client") {
    return undefined;
  }
  const mode = ctx.automationCompletionReview?.agentCreate[args.id];
  if (mode === undefined && args.automationRunSource === "manual_test") {
    throw new ZeroMutatorExecutionError({
      message: "Missing automation completion review decision for server createAgent mutation",
    });
  }
  return mode;
}

export class CreateAgentActiveTurnError extends Schema.TaggedError<CreateAgentActiveTurnError>()(
  "CreateAgentActiveTurnError",
  { message: Schema.String },
) {}

export class ZeroMutatorRuntimeEligibilityError extends Schema.TaggedError<ZeroMutatorRuntimeEligibilityError>()(
  "ZeroMutatorRuntimeEligibilityError",
  { message: Schema.String, reason: Schema.NullOr(Schema.String) },
) {
  get details() {
    return authorizationDeniedDetails(this._tag);
  }
}
