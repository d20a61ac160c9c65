/*
 * Runs the account operations against a plain object that stands in for OpenCode's client. Each
 * test passes its own object to `withClient`, which puts it behind a scripted runtime registry, so
 * the operations take their usual path through registry, provider and client manager. The stubs
 * answer with `data`, with an `error`, with neither, or not at all. The tests then check the
 * values returned, the requests that reached the stubs, and the messages of failures.
 */
import { it } from "@effect/vitest";
import { Effect, Fiber, TestClock } from "effect";
import { beforeEach, expect, vi } from "vitest";
import { LocalAgentRuntimeRegistry } from "../runtimes/registry.ts";
import { createScriptedRegistry } from "../runtimes/testing/scripted-creation.ts";
import { setUpTestAgentApplication } from "../runtimes/testing/test-agent-application.ts";
import {
  completeProviderOauth,
  providerAuthMethods,
  providerStatus,
  removeProviderAuth,
  setProviderApiKey,
  startProviderOauth,
} from "./provider-accounts.ts";

type Call = (request: object) => Promise<object>;

beforeEach(() => void setUpTestAgentApplication());

/**
 * The client needs only the parts that a test's operations call.
 */
function withClient(client: object) {
  const provider = {
    getClientManager: () => ({ getClient: async () => client }),
    dispose: async () => {},
  };
  return Effect.provide(createScriptedRegistry(() => ({ provider })));
}

/**
 * Used in OpenCode's reply and in the expected prompts, because a valid condition is passed on
 * unchanged.
 */
const ONLY_OWN = { key: "kind", op: "eq", value: "own" };
/** OpenCode's ways to sign in. Some entries are damaged, or unknown to the settings page. */
const auth = async () => ({
  data: {
    openai: [
      { type: "magic", label: "Unknown" },
      {
        type: "oauth",
        label: "Browser",
        prompts: [
          {
            type: "select",
            key: "kind",
            message: "Which?",
            options: [{ label: "Own", value: "own" }, { label: 1 }],
            when: "odd",
          },
          { type: "text", key: "host", message: "Where?", when: ONLY_OWN },
          { type: "text", key: "no message" },
        ],
      },
      { type: "api", label: "Key", prompts: [null] },
      { type: "api", label: "" },
    ],
  },
});

it.effect("lists only the ways to sign in that the settings can show", () =>
  Effect.gen(function* () {
    // The option with a numeric label and the prompt without a message are gone. The select prompt
    // stays, but loses its unreadable condition "odd".
    const prompts = [
      { type: "select", key: "kind", message: "Which?", options: [{ label: "Own", value: "own" }] },
      { type: "text", key: "host", message: "Where?", when: ONLY_OWN },
    ];
    expect(yield* providerAuthMethods("openai")).toEqual([
      { type: "oauth", label: "Browser", prompts },
      { type: "api", label: "Key" },
    ]);
    // A supported provider that is absent from the reply has no methods, which is not an error.
    expect(yield* providerAuthMethods("anthropic")).toEqual([]);
  }).pipe(withClient({ provider: { auth } })),
);

it.effect("a sign-in sends only visible inputs, and then replaces the runtime", () => {
  const started = { url: "https://sign-in.example", method: "auto", instructions: "Go" };
  const authorize = vi.fn<Call>(async () => ({ data: started }));
  const callback = vi.fn<Call>(async () => ({ data: true }));
  const method = { providerID: "openai", method: 0 };
  return Effect.gen(function* () {
    const input = { providerId: "openai", methodIndex: 0 };
    // Without an answer for "kind", the prompt for "host" is hidden. No input remains, so the
    // first expected request has no `inputs` at all.
    expect(yield* startProviderOauth({ ...input, inputs: { host: "h" } })).toEqual(started);
    // Now "kind" is "own", so "host" is sent too. No prompt has the key "other", so that input is
    // dropped.
    yield* startProviderOauth({ ...input, inputs: { kind: "own", host: "h", other: "x" } });
    expect(authorize.mock.calls.map(([request]) => request)).toEqual([
      method,
      { ...method, inputs: { kind: "own", host: "h" } },
    ]);

    // An empty code is left out of the request, so the callback gets the same two fields as
    // `method`.
    yield* completeProviderOauth({ ...input, code: "" });
    expect(callback).toHaveBeenCalledWith(method);
    // The earlier steps used the auth runtime, so null here shows that completing the sign-in
    // discarded it.
    expect((yield* LocalAgentRuntimeRegistry).state.authRuntime).toBeNull();
  }).pipe(withClient({ provider: { auth, oauth: { authorize, callback } } }));
});

// The operations are only descriptions here. Each runs inside its test, where `withClient`
// provides the registry.
it.effect.each([
  {
    operation: providerStatus("google"),
    message: "Unsupported provider 'google'. Supported providers: openai, anthropic, opencode",
  },
  {
    operation: providerStatus("openai"),
    message: "Failed to load provider status: unknown provider list error",
  },
  {
    operation: startProviderOauth({ providerId: "openai", methodIndex: 1 }),
    message: "Invalid OAuth method index 1 for provider 'openai'.",
  },
  {
    operation: setProviderApiKey({ providerId: "openai", apiKey: "  " }),
    message: "API key is required.",
  },
  {
    operation: setProviderApiKey({ providerId: "openai", apiKey: ' sk-"1" ' }),
    message: 'Failed to set provider auth: {"refused":"[REDACTED]"}',
  },
])("a request about an account fails with: $message", ({ operation, message }) =>
  Effect.gen(function* () {
    // `flip` turns the expected failure into a value, so an operation that succeeds fails the
    // test. `asVoid` gives the operations one common type.
    const failure = yield* Effect.flip(
      Effect.asVoid<unknown, { message: string }, LocalAgentRuntimeRegistry>(operation),
    );
    expect(failure.message).toBe(`[LocalAgentServer] ${message}`);
  }).pipe(
    withClient({
      provider: { auth, list: async () => ({}) },
      auth: {
        // Quotes the key back as an error. The trimmed key sk-"1" appears in the JSON text as
        // sk-\"1\", so only removing the escaped spelling can hide it.
        set: async (request: { auth: { key: string } }) => ({
          error: { refused: request.auth.key },
        }),
      },
    }),
  ),
);

it.effect("times out if OpenCode does not finish removing an account", () => {
  // Never settles, so only the time limit can end the removal.
  const remove = vi.fn<Call>(() => new Promise(() => {}));
  return Effect.gen(function* () {
    const removal = yield* Effect.fork(Effect.flip(removeProviderAuth("openai")));
    // The clock must not move before the limit has begun, or the removal would wait for ever. The
    // call to `remove` shows that the client is ready and the limited part is running.
    yield* Effect.promise(() => expect.poll(() => remove).toHaveBeenCalled());
    yield* TestClock.adjust("15 seconds");
    expect((yield* Fiber.join(removal)).message).toContain(
      "Disconnecting OpenAI account timed out after 15000ms.",
    );
  }).pipe(withClient({ auth: { remove } }));
});
