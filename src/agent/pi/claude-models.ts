/** Chooses the Claude model for a turn with Pi. */
import { Effect } from "effect";
import { isObjectRecord } from "../../base/untyped-values.ts";
import { GATEWAY_SMALL_MODEL, splitModelRef } from "../providers/models.ts";
import type { LlmGatewayConfig } from "../records.ts";
import { ModelResolutionError } from "./harness-contract.ts";

export const claudeBridgeModels = [
  "claude-fable-5",
  "claude-opus-4-8",
  "claude-sonnet-5",
  "claude-sonnet-4-6",
  "claude-haiku-4-5",
] as const;
export type ClaudeBridgeModel = (typeof claudeBridgeModels)[number];

export const DEFAULT_CLAUDE_BRIDGE_MODEL: ClaudeBridgeModel = "claude-opus-4-8";

export function isClaudeBridgeModel(value: unknown): value is ClaudeBridgeModel {
  return claudeBridgeModels.some((model) => model === value);
}

/**
 * Returns the model that the user asks for. If it is not supported, returns the last supported
 * model that the chat has used.
 */
export function selectClaudeBridgeModel(request: {
  readonly modelOverride?: string | null | undefined;
  readonly messages?: readonly { readonly metadata?: unknown }[] | undefined;
}): string | undefined {
  const used = (request.messages ?? []).map(({ metadata }) => {
    const model = isObjectRecord(metadata) ? metadata["model"] : undefined;
    return isObjectRecord(model) ? model["id"] : undefined;
  });
  return [...used, request.modelOverride]
    .filter((id) => typeof id === "string")
    .findLast(isClaudeBridgeModel);
}

export function resolveClaudeBridgeModels(wanted: {
  readonly gatewayConfig?: LlmGatewayConfig | undefined;
  readonly modelOverride?: string | undefined;
}) {
  const modelId = wanted.modelOverride ?? DEFAULT_CLAUDE_BRIDGE_MODEL;
  if (!isClaudeBridgeModel(modelId)) {
    return Effect.fail(
      new ModelResolutionError({ message: `Unsupported Claude Bridge model: ${modelId}` }),
    );
  }
  return Effect.succeed({
    main: { providerId: "claude-bridge", modelId },
    ...(wanted.gatewayConfig && { small: splitModelRef(GATEWAY_SMALL_MODEL) }),
  });
}
