/** Records about the local agent, its model providers, and the runs that index a folder of code. */
import { Schema } from "effect";
import { HttpUrlString, NonEmptyString, NonNegativeInt, OptionalText } from "./fields.ts";

/** Operations on a provider receive the id itself, not a record. */
export const LocalAgentProviderIdSchema = NonEmptyString;

export const LocalAgentProviderStatus = Schema.Struct({
  providerId: NonEmptyString,
  isAvailable: Schema.Boolean,
  isConnected: Schema.Boolean,
  defaultModel: OptionalText,
});

export const LocalAgentAuthPromptConditionSchema = Schema.Struct({
  key: NonEmptyString,
  op: Schema.Literal("eq", "neq"),
  value: NonEmptyString,
});

export const LocalAgentAuthPromptOptionSchema = Schema.Struct({
  label: NonEmptyString,
  value: NonEmptyString,
  hint: OptionalText,
});

export const LocalAgentAuthPromptSchema = Schema.Union(
  Schema.Struct({
    type: Schema.Literal("text"),
    key: NonEmptyString,
    message: NonEmptyString,
    placeholder: OptionalText,
    when: Schema.optional(LocalAgentAuthPromptConditionSchema),
  }),
  Schema.Struct({
    type: Schema.Literal("select"),
    key: NonEmptyString,
    message: NonEmptyString,
    options: Schema.Array(LocalAgentAuthPromptOptionSchema),
    when: Schema.optional(LocalAgentAuthPromptConditionSchema),
  }),
);

export const LocalAgentAuthMethodTypeSchema = Schema.Literal("oauth", "api");

export const LocalAgentAuthMethodSchema = Schema.Struct({
  type: LocalAgentAuthMethodTypeSchema,
  label: NonEmptyString,
  prompts: Schema.optional(Schema.Array(LocalAgentAuthPromptSchema)),
});

export const LocalAgentProviderOauthStartInputSchema = Schema.Struct({
  providerId: NonEmptyString,
  methodIndex: NonNegativeInt,
  inputs: Schema.optional(Schema.Record({ key: NonEmptyString, value: Schema.String })),
});

export const LocalAgentProviderOauthStartResultSchema = Schema.Struct({
  url: HttpUrlString,
  method: Schema.Literal("auto", "code"),
  instructions: NonEmptyString,
});

export const LocalAgentProviderOauthCompleteInputSchema = Schema.Struct({
  providerId: NonEmptyString,
  methodIndex: NonNegativeInt,
  code: OptionalText,
});

export const LocalAgentProviderApiKeyInputSchema = Schema.Struct({
  providerId: NonEmptyString,
  apiKey: NonEmptyString,
});

export const LocalAgentModelSourceSchema = Schema.Literal(
  "openai-connected",
  "anthropic-connected",
  "opencode-connected",
  "halvex-gateway",
);

export const LocalAgentResolvedModelSchema = Schema.Struct({
  modelName: NonEmptyString,
  source: LocalAgentModelSourceSchema,
});

export const LocalAgentProviderModeSchema = Schema.Literal("gateway", "byok");

export const LocalAgentProviderModeStateSchema = Schema.Struct({
  mode: LocalAgentProviderModeSchema,
  source: Schema.Literal("env-override", "stored", "first-run-resolved"),
  storedMode: Schema.NullOr(LocalAgentProviderModeSchema),
});

export const LocalAgentProviderModeSetInputSchema = Schema.Struct({
  mode: LocalAgentProviderModeSchema,
});

export const LocalAgentConnectionInfo = Schema.Struct({
  baseUrl: HttpUrlString,
  authToken: NonEmptyString,
});

export const LocalAgentStopStreamInputSchema = Schema.Struct({ agentId: NonEmptyString });

export const LocalAgentStopStreamResultSchema = Schema.Struct({
  status: Schema.Literal("stopped", "no_operation"),
  message: NonEmptyString,
});

export const CodeIndexingRunStatusSchema = Schema.Literal("started", "accepted");

/** The input for reading a run, and for clearing one. */
export const CodeIndexingRunGetInputSchema = Schema.Struct({ runKey: NonEmptyString });

export const CodeIndexingRunMarkInputSchema = Schema.Struct({
  runKey: NonEmptyString,
  agentId: OptionalText,
  flowId: OptionalText,
});

export const CodeIndexingRunSchema = Schema.Struct({
  runKey: NonEmptyString,
  status: CodeIndexingRunStatusSchema,
  agentId: Schema.NullOr(Schema.String),
  flowId: Schema.NullOr(Schema.String),
  startedAt: NonEmptyString,
  updatedAt: NonEmptyString,
});
