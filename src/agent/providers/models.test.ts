import { Effect } from "effect";
import { expect, it } from "vitest";
import { resolveClaudeBridgeModels, selectClaudeBridgeModel } from "../pi/claude-models.ts";
import { resolveLocalModel } from "./models.ts";

const gateway = { authToken: "t", openaiBaseUrl: "u", tier: "shared" } as const;

it.each([
  { connected: ["openai"], gateway, gives: "kelto/kelto" },
  { connected: ["anthropic", "openai"], defaults: { openai: "gpt-6" }, gives: "openai/gpt-6" },
  { connected: ["openai"], defaults: { openai: "gpt-5.5-pro" }, gives: "openai/gpt-5.5" },
  { connected: ["anthropic"], defaults: { anthropic: "claude-x" }, gives: "anthropic/claude-x" },
  { connected: ["anthropic"], gives: "anthropic/claude-sonnet-4-5-20250929" },
  { connected: ["opencode"], gives: /^We're temporarily unable/ },
  {
    connected: [],
    policy: "gateway-disabled" as const,
    gives: /isn't available for your workspace/,
  },
])(
  "with the accounts $connected and their default models $defaults, OpenCode gets: $gives",
  ({ connected, defaults = {}, gateway, policy, gives }) => {
    const state = {
      availableProviderIds: new Set(["openai"]),
      connectedProviderIds: new Set(connected),
      defaultModels: defaults as Record<string, string>,
    };
    const outcome = Effect.runSync(Effect.merge(resolveLocalModel(state, gateway, policy)));
    const said = "modelName" in outcome ? outcome.modelName : outcome.message;
    expect(said).toMatch(typeof gives === "string" ? new RegExp(`^${gives}$`) : gives);
  },
);

it.each([
  { modelOverride: "claude-sonnet-5", used: ["claude-haiku-4-5"], gives: "claude-sonnet-5" },
  {
    modelOverride: "gpt-5.5",
    used: ["claude-sonnet-5", "claude-haiku-4-5", "gpt-5.5"],
    gives: "claude-haiku-4-5",
  },
  { modelOverride: "gpt-5.5", used: [], gives: "claude-opus-4-8" },
])(
  "Pi uses $gives if the user asks for $modelOverride, and the chat has used $used",
  ({ modelOverride, used, gives }) => {
    const messages = [
      ...used.map((id) => ({ metadata: { model: { id } } })),
      { metadata: null },
      {},
    ];
    const models = resolveClaudeBridgeModels({
      modelOverride: selectClaudeBridgeModel({ modelOverride, messages }),
    });
    expect(Effect.runSync(models)).toEqual({
      main: { providerId: "claude-bridge", modelId: gives },
    });
  },
);
