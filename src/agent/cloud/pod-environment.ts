/**
 * Defines the environment variables and the configuration of an agent that runs in a pod (a
 * container) of the product's cloud. The desktop itself does not use them.
 */
import { Either, ParseResult, Schema } from "effect";
import { SQL_DIALECTS } from "../../sql/dialect-keys.ts";
import { AgentIdFormat } from "./agent-id.ts";

const text = Schema.String;
const optionalText = Schema.optional(text);
const optionalFlag = Schema.optional(Schema.Boolean);
const textOr = (fallback: string) => Schema.optionalWith(text, { default: () => fallback });
const AnalyticalDatabaseType = Schema.Literal(...SQL_DIALECTS);

export const CommonPodEnvironment = Schema.Struct({
  ORGANIZATION_ID: text,
  ORGANIZATION_SLUG: text,
  AGENT_JWT_TOKEN: text,
  AGENT_JWT_PUBLIC_KEY: text,
  SERVER_URL: text,
  USER_ID: text,
  POD_NAME: text,
  AGENT_ID: AgentIdFormat,
  PORT: textOr("3001"),
  AGENT_MODE: Schema.optionalWith(Schema.Literal("ai", "server"), { default: () => "ai" }),
  AGENT_EXECUTION_TRANSPORT: Schema.optional(Schema.Literal("legacy", "broker")),
  AGENT_OPENCODE_EXECUTOR: Schema.optional(Schema.Literal("local", "external")),
  AGENT_POD_LAUNCH_REQUESTED_AT_MS: Schema.optional(text.pipe(Schema.pattern(/^\d+$/))),
  BRAINTRUST_PROJECT_NAME: textOr("halvex-agent"),
  CHAT_STANDBY_POD_MODE: Schema.optional(Schema.Literal("true")),
  REPORT_ID: Schema.optional(Schema.UUID),
  SERVER_URL_PROTECTION_BYPASS: optionalText,
  AGENT_OPENCODE_CONTROL_TOKEN: optionalText,
  OPENAI_API_KEY: optionalText,
  ANTHROPIC_API_KEY: optionalText,
  NODE_ENV: optionalText,
  CLUSTER_TYPE: optionalText,
  SENTRY_ENVIRONMENT: optionalText,
  KUBERNETES_SERVICE_HOST: optionalText,
  AWS_REGION: optionalText,
  S3_LOGS_BUCKET_NAME: optionalText,
  BRAINTRUST_API_KEY: optionalText,
  BRAINTRUST_PARENT: optionalText,
  ENABLE_SPAN_LOGS: optionalText,
  TRACEPARENT: optionalText,
  AGENT_EDIT_MODE: optionalText,
  AGENT_PLAN_MODE: optionalText,
  WARM_POOL_MODE: optionalText,
  AGENT_REQUIRE_CONFIGURE: optionalText,
  VIEWER_AGENT_IDLE_TIMEOUT_MS: optionalText,
  HALVEX_AGENT_SESSION_SNAPSHOT: optionalText,
  AGENT_IS_SUBAGENT: optionalText,
});

const AI_MODE_VARIABLES = [
  "ANALYTICAL_DATABASE_ID",
  "ANALYTICAL_DATABASE_TYPE",
  "FLOW_ID",
] as const;

const AiPodEnvironment = Schema.Struct({
  ...CommonPodEnvironment.fields,
  AGENT_MODE: Schema.Literal("ai"),
  ANALYTICAL_DATABASE_ID: Schema.optional(Schema.UUID).annotations({
    description: "Analytical database configuration ID for warehouse queries",
  }),
  ANALYTICAL_DATABASE_TYPE: Schema.optional(AnalyticalDatabaseType).annotations({
    description: "Type of the analytical database (e.g. bigquery, starrocks)",
  }),
  FLOW_ID: Schema.optional(Schema.NonEmptyString).annotations({
    description: "Flow ID for associating DAG nodes with the agent lineage",
  }),
}).pipe(
  Schema.filter((env) => {
    // A pod on standby gets its chat later, so the variables of a chat can be missing.
    if (env.CHAT_STANDBY_POD_MODE === "true") {
      const waitsForChat = env.WARM_POOL_MODE !== "true" && env.AGENT_REQUIRE_CONFIGURE === "true";
      return waitsForChat || "Chat standby requires one-way configure, never viewer mode";
    }
    return AI_MODE_VARIABLES.filter((name) => env[name] === undefined).map((name) => ({
      path: [name],
      message: `${name} is required for AI mode`,
    }));
  }),
);

export const PodEnvironment = Schema.Union(
  AiPodEnvironment,
  Schema.Struct({ ...CommonPodEnvironment.fields, AGENT_MODE: Schema.Literal("server") }),
);
export type PodEnvironment = typeof PodEnvironment.Type;

/** Returns the validated variables, or a list of all problems. */
export function parsePodEnvironment(env: Readonly<Record<string, string | undefined>>) {
  const decoded = Schema.decodeUnknownEither(PodEnvironment, { errors: "all" })(env);
  return Either.mapLeft(decoded, ParseResult.ArrayFormatter.formatErrorSync);
}

const commonConfiguration = {
  orgId: text,
  organizationSlug: text,
  agentJwtToken: text,
  agentJwtPublicKey: text,
  serverUrl: text,
  userId: text,
  port: textOr("3001"),
  agentId: AgentIdFormat,
  serverUrlProtectionBypass: optionalText,
  openaiApiKey: optionalText,
  anthropicApiKey: optionalText,
  nodeEnv: optionalText,
  sentryEnvironment: optionalText,
  braintrustApiKey: optionalText,
  braintrustProjectName: optionalText,
  awsRegion: optionalText,
  s3LogsBucketName: optionalText,
  enableSpanLogs: optionalText,
};

export const PodConfiguration = Schema.Union(
  Schema.Struct({
    ...commonConfiguration,
    mode: Schema.Literal("ai"),
    analyticalDatabaseId: Schema.UUID,
    analyticalDatabaseType: AnalyticalDatabaseType,
    flowId: Schema.NonEmptyString,
    reportId: Schema.optional(Schema.UUID),
    editMode: optionalFlag,
    planMode: optionalText,
    sessionSnapshotEnabled: optionalFlag,
  }),
  Schema.Struct({
    ...commonConfiguration,
    mode: Schema.Literal("server"),
    warmPoolMode: optionalFlag,
    viewerAgentIdleTimeoutMs: Schema.optional(Schema.Number),
  }),
);
export type PodConfiguration = typeof PodConfiguration.Type;

export class GeneratedAgentEnvironmentError extends Schema.TaggedError<GeneratedAgentEnvironmentError>()(
  "GeneratedAgentEnvironmentError",
  { message: Schema.String },
) {}
