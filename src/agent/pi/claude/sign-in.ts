/**
 * Connects a Claude subscription. The user signs in with Claude's own command line, and we only
 * check the result.
 */
import { Effect, Layer } from "effect";
import { ProviderAuth, ProviderAuthError, type ProviderAuthState } from "../harness-contract.ts";
import { ClaudeCredStore } from "./credentials.ts";

const CLAUDE_PROVIDERS = ["anthropic", "claude", "claude-bridge"];
const STATES = { present: "connected", expired: "expired", absent: "disconnected" } as const;

/** `webOrigin` is the origin of Claude's web application. */
export const claudeSignInLayer = (webOrigin = "https://claude.ai") =>
  Layer.effect(
    ProviderAuth,
    Effect.map(ClaudeCredStore, (store) => {
      const stateOf = (providerId: string) =>
        Effect.map(store.probe, (found): ProviderAuthState => ({
          providerId,
          state: STATES[found],
        }));
      const status = (providerId: string) =>
        Effect.andThen(requireClaude(providerId), stateOf(providerId));
      return {
        status,
        beginOAuth: (providerId) =>
          Effect.as(requireClaude(providerId), {
            url: `${webOrigin}/login`,
            method: "claude-cli",
            instructions:
              "Sign in to Claude Code with `claude` (subscription login), then complete this step to verify the credentials.",
          }),
        completeOAuth: (providerId) =>
          Effect.tap(status(providerId), ({ state }) =>
            state === "disconnected"
              ? refuse("Claude login not detected; complete `claude` login first")
              : Effect.void,
          ),
        setApiKey: (providerId, key) =>
          key.trim() === ""
            ? refuse("API key must not be empty")
            : Effect.andThen(store.setApiKey(key), stateOf(providerId)),
      };
    }),
  );

const requireClaude = (providerId: string) =>
  CLAUDE_PROVIDERS.includes(providerId)
    ? Effect.void
    : refuse(`provider ${providerId} is not a Claude subscription provider`);

const refuse = (message: string) => Effect.fail(new ProviderAuthError({ message }));
