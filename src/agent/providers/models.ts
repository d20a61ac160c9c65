/**
 * Chooses the model for a turn of OpenCode: the one of the gateway (the product's own service), or
 * one of an account that the user has connected.
 */
import { Effect, Schema } from "effect";
import type { LocalAgentResolvedModelSchema } from "../../contract/desktop-contract/local-agent.ts";
import type { ByokFallbackPolicy, LlmGatewayConfig } from "../records.ts";

export const GATEWAY_MODEL = "kelto/kelto";
export const GATEWAY_SMALL_MODEL = "kelto/kelto-fast";
export const DEFAULT_OPENAI_MODEL = "openai/gpt-5.5";
export const DEFAULT_OPENCODE_MODEL = "opencode/big-pickle";
const DEFAULT_ANTHROPIC_MODEL = "anthropic/claude-sonnet-4-5-20250929";
const UNWANTED_OPENAI_DEFAULTS = ["gpt-5.5-pro"];

export type ResolvedLocalModel = typeof LocalAgentResolvedModelSchema.Type;

export interface ProviderRuntimeState {
  readonly availableProviderIds: ReadonlySet<string>;
  readonly connectedProviderIds: ReadonlySet<string>;
  /** For each provider, the id of the model that OpenCode proposes. */
  readonly defaultModels: Readonly<Record<string, string>>;
}

/** Used for turns through the gateway, which do not need the state of other providers. */
export const emptyProviderState: ProviderRuntimeState = {
  availableProviderIds: new Set(),
  connectedProviderIds: new Set(),
  defaultModels: {},
};

export class LocalAgentModelUnavailableError extends Schema.TaggedError<LocalAgentModelUnavailableError>()(
  "LocalAgentModelUnavailableError",
  { message: Schema.String },
) {}

export function resolveLocalModel(
  state: ProviderRuntimeState,
  gatewayConfig?: LlmGatewayConfig,
  policy: ByokFallbackPolicy = "standard",
): Effect.Effect<ResolvedLocalModel, LocalAgentModelUnavailableError> {
  if (gatewayConfig) return Effect.succeed({ modelName: GATEWAY_MODEL, source: "halvex-gateway" });
  const connected = connectedProviderModel(state);
  return connected ? Effect.succeed(connected) : Effect.fail(modelUnavailableError(policy));
}

/** The error's message tells the user what to do. */
export function modelUnavailableError(policy: ByokFallbackPolicy): LocalAgentModelUnavailableError {
  const message =
    policy === "gateway-disabled"
      ? "Halvex's AI service isn't available for your workspace. Connect OpenAI or Anthropic in Settings > Connections to continue."
      : "We're temporarily unable to connect to Halvex's AI service. Try again, or connect OpenAI or Anthropic in Settings > Connections.";
  return new LocalAgentModelUnavailableError({ message });
}

/** OpenCode's own provider always counts as connected, and is never chosen. */
function connectedProviderModel({
  connectedProviderIds,
  defaultModels,
}: ProviderRuntimeState): ResolvedLocalModel | undefined {
  const { openai, anthropic } = defaultModels;
  if (connectedProviderIds.has("openai")) {
    const isWanted = openai && !UNWANTED_OPENAI_DEFAULTS.includes(openai);
    return {
      modelName: isWanted ? `openai/${openai}` : DEFAULT_OPENAI_MODEL,
      source: "openai-connected",
    };
  }
  if (connectedProviderIds.has("anthropic")) {
    return {
      modelName: anthropic ? `anthropic/${anthropic}` : DEFAULT_ANTHROPIC_MODEL,
      source: "anthropic-connected",
    };
  }
  return undefined;
}

/** Splits at the first slash, since the id of a model can contain slashes too. */
export function splitModelRef(name: string): { providerId: string; modelId: string } {
  const slash = name.indexOf("/");
  return { providerId: name.slice(0, Math.max(slash, 0)), modelId: name.slice(slash + 1) };
}
