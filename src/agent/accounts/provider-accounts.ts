/**
 * Connects and disconnects the user's own accounts with model providers, for the settings page. All
 * requests go to one OpenCode server that belongs to no chat, the auth runtime. All OpenCode
 * servers share the stored accounts, but a running one does not notice a change. So each change
 * replaces all runtimes that use OpenCode.
 */
import type { OpencodeClient } from "@opencode-ai/sdk/v2/client";
import { Effect, Schema } from "effect";
import type {
  LocalAgentProviderApiKeyInputSchema,
  LocalAgentProviderOauthCompleteInputSchema,
  LocalAgentProviderOauthStartInputSchema,
} from "../../contract/desktop-contract/local-agent.ts";
import { PROVIDER_REQUEST_LIMIT_MS } from "../opencode/provider-state.ts";
import { ProviderAuthError } from "../pi/harness-contract.ts";
import {
  DEFAULT_OPENAI_MODEL,
  DEFAULT_OPENCODE_MODEL,
  resolveLocalModel,
} from "../providers/models.ts";
import { attempt } from "../runtimes/failures.ts";
import { LocalAgentRuntimeRegistry } from "../runtimes/registry.ts";
import { parseProviderAuthMethods, visibleInputs } from "./auth-methods.ts";

export class UnsupportedProviderError extends Schema.TaggedError<UnsupportedProviderError>()(
  "UnsupportedProviderError",
  { message: Schema.String, providerId: Schema.String },
) {}

export class ProviderAuthTimeoutError extends Schema.TaggedError<ProviderAuthTimeoutError>()(
  "ProviderAuthTimeoutError",
  { message: Schema.String },
) {}

const SUPPORTED_PROVIDERS = ["openai", "anthropic", "opencode"];
const REMOVAL_LIMIT_MS = 15_000;

/**
 * An unsupported id fails before the auth runtime is requested.
 */
export const providerStatus = Effect.fn("providers.status")(function* (providerId: string) {
  yield* requireSupported(providerId);
  const { availableProviderIds, connectedProviderIds, defaultModels } = yield* authProviderState;
  // The later keys win, so the app's own defaults replace OpenCode's for "openai" and "opencode".
  // For "anthropic" the reported default remains, or undefined if there is none.
  const shown: Record<string, string> = {
    ...defaultModels,
    openai: DEFAULT_OPENAI_MODEL,
    opencode: DEFAULT_OPENCODE_MODEL,
  };
  return {
    providerId,
    isAvailable: availableProviderIds.has(providerId),
    isConnected: connectedProviderIds.has(providerId),
    defaultModel: shown[providerId],
  };
});

export const providerAuthMethods = Effect.fn("providers.authMethods")(function* (
  providerId: string,
) {
  yield* requireSupported(providerId);
  // The reply covers several providers, keyed by id. The requested one is picked out afterwards.
  const methods = yield* ask("load provider auth methods", (client) =>
    client.provider.auth({}, limited()),
  );
  return parseProviderAuthMethods(methods[providerId]);
});

export const startProviderOauth = Effect.fn("providers.startOauth")(function* (
  input: typeof LocalAgentProviderOauthStartInputSchema.Type,
) {
  const { providerId, methodIndex } = input;
  // `providerAuthMethods` also checks the provider id, so there is no separate check here. An
  // index outside the list gives undefined and fails below, just as a method of type "api" does.
  const chosen = (yield* providerAuthMethods(providerId))[methodIndex];
  if (chosen?.type !== "oauth") {
    return yield* authError(
      `Invalid OAuth method index ${methodIndex} for provider '${providerId}'.`,
    );
  }
  const inputs = visibleInputs(chosen, input.inputs ?? {});
  // `inputs` is left out when no visible prompt has an answer.
  const request = {
    providerID: providerId,
    method: methodIndex,
    ...(Object.keys(inputs).length > 0 && { inputs }),
  };
  const { url, method, instructions } = yield* ask("start OAuth flow", (client) =>
    client.provider.oauth.authorize(request, limited()),
  );
  return { url, method, instructions };
});

/**
 * Finishes the sign-in. If the user gets no code to enter, waits until the sign-in in the browser
 * is complete, or until OpenCode gives up.
 */
export const completeProviderOauth = Effect.fn("providers.completeOauth")(function* (
  input: typeof LocalAgentProviderOauthCompleteInputSchema.Type,
) {
  const { providerId, methodIndex, code } = input;
  yield* requireSupported(providerId);
  // A null or empty code adds no `code` field to the request.
  const request = { providerID: providerId, method: methodIndex, ...(code && { code }) };
  // Passes no abort signal, because the callback may have to wait for the user. The code is also
  // given as the secret to remove from errors.
  yield* ask("complete OAuth flow", (client) => client.provider.oauth.callback(request), code);
  // Reached only if the request succeeded. Unlike the removal below, this waits for the
  // replacement and fails with it.
  yield* invalidateAll;
});

export const setProviderApiKey = Effect.fn("providers.setApiKey")(function* (
  input: typeof LocalAgentProviderApiKeyInputSchema.Type,
) {
  yield* requireSupported(input.providerId);
  // Trimming comes first, so a key of blanks is refused without a request, and the text removed
  // from errors is exactly the text that was sent.
  const key = input.apiKey.trim();
  if (key === "") return yield* authError("API key is required.");
  const request = { providerID: input.providerId, auth: { type: "api", key } } as const;
  yield* ask("set provider auth", (client) => client.auth.set(request, limited()), key);
  yield* invalidateAll;
});

export const removeProviderAuth = Effect.fn("providers.removeAuth")(function* (providerId: string) {
  yield* requireSupported(providerId);
  yield* authClient; // starts the server before the time limit begins
  const label =
    providerId === "openai" ? "Disconnecting OpenAI account" : `Disconnecting ${providerId} auth`;
  // The limit covers getting the client again and the request. A failure or timeout ends the
  // method here, so the runtimes are replaced only after OpenCode has confirmed the removal.
  yield* ask("remove provider auth", (client) =>
    client.auth.remove({ providerID: providerId }),
  ).pipe(
    Effect.timeoutFail({
      duration: REMOVAL_LIMIT_MS,
      onTimeout: () =>
        new ProviderAuthTimeoutError({
          message: `[LocalAgentServer] ${label} timed out after ${REMOVAL_LIMIT_MS}ms.`,
        }),
    }),
  );
  // Replaces the runtimes, so that the next message gets a new one. Does not wait until the old
  // runtimes have ended.
  const registry = yield* LocalAgentRuntimeRegistry;
  // Runs apart from this effect, so it continues after the method has returned. Its failure cannot
  // reach the caller any more, so it is logged; without the `catch` it would be an unhandled
  // rejection.
  void registry
    .runPromise(registry.invalidateAll)
    .catch((error) =>
      console.error(
        `[LocalAgentServer] Failed to recycle provider runtimes after ${providerId} auth removal:`,
        error,
      ),
    );
});

/**
 * Gets the auth runtime first, because the state is read through that runtime's provider.
 */
const authProviderState = Effect.gen(function* () {
  const registry = yield* LocalAgentRuntimeRegistry;
  return yield* registry.providerState((yield* registry.ensureAuth).provider);
});

/** The model that a turn would get from the user's own accounts. */
export const resolvedModel = Effect.gen(function* () {
  const state = yield* authProviderState;
  const resolved = yield* resolveLocalModel(state);
  yield* Effect.logDebug("Resolved local agent model for debug", {
    model: resolved.modelName,
    source: resolved.source,
    connectedProviders: [...state.connectedProviderIds],
    defaults: state.defaultModels,
  });
  return resolved;
});

/**
 * Only returns an effect, so a caller must yield it for the check to count.
 */
function requireSupported(providerId: string) {
  if (SUPPORTED_PROVIDERS.includes(providerId)) return Effect.void;
  const message = `[LocalAgentServer] Unsupported provider '${providerId}'. Supported providers: ${SUPPORTED_PROVIDERS.join(", ")}`;
  return Effect.fail(new UnsupportedProviderError({ message, providerId }));
}

const invalidateAll = Effect.flatMap(
  LocalAgentRuntimeRegistry,
  (registry) => registry.invalidateAll,
);

/**
 * Asks the registry on each use instead of keeping a client, because every change of an account
 * replaces the runtimes and a kept client would belong to an old one.
 */
const authClient = Effect.gen(function* () {
  const { provider } = yield* (yield* LocalAgentRuntimeRegistry).ensureAuth;
  return yield* attempt(() => provider.getClientManager().getClient());
});

/** OpenCode's errors can quote the request, so `secret` is removed from them. */
function ask<Data>(
  purpose: string,
  call: (client: OpencodeClient) => Promise<{ data?: Data | undefined; error?: unknown }>,
  secret?: string | null,
) {
  return Effect.gen(function* () {
    const client = yield* authClient;
    // `Effect.promise` would turn a rejection into a defect, which callers cannot handle as a
    // failure. So a rejection, such as an expired signal, is given the same shape as an error that
    // OpenCode reports.
    const { data, error } = yield* Effect.promise(() =>
      call(client).catch((error: unknown) => ({ data: undefined, error })),
    );
    // Any falsy `data` counts as a failure, even without an error; the detail is then "unknown
    // error".
    if (data) return data;
    // A secret can appear as it is or escaped inside JSON: a"b also occurs as a\"b. The slice cuts
    // off the quotes that `JSON.stringify` puts around it. An empty secret must be skipped,
    // because replacing "" would insert the mark between all characters.
    const spellings = secret ? [secret, JSON.stringify(secret).slice(1, -1)] : [];
    const detail = spellings.reduce(
      (text, spelling) => text.replaceAll(spelling, "[REDACTED]"),
      errorDetail(error),
    );
    return yield* authError(`Failed to ${purpose}: ${detail}`);
  });
}

function errorDetail(error: unknown): string {
  if (!error) return "unknown error";
  // An Error needs its own case, because its message is not enumerable and `JSON.stringify` would
  // leave it out.
  if (error instanceof Error) return error.message;
  return typeof error === "string" ? error : JSON.stringify(error);
}

/**
 * A function, because the time starts to run when the signal is created. `ask` calls it only once
 * it has a client, so starting the server does not use up the limit.
 */
const limited = () => ({ signal: AbortSignal.timeout(PROVIDER_REQUEST_LIMIT_MS) });
const authError = (text: string) =>
  new ProviderAuthError({ message: `[LocalAgentServer] ${text}` });
