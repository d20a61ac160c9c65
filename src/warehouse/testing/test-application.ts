/** Sets up the application that the warehouse folder needs, for one test. */
import { inspect } from "node:util";
import { onTestFinished, vi } from "vitest";
import { setUpWarehouseApplication, type WarehouseApplication } from "../application.ts";
import {
  type CloudIdentity,
  enterSession,
  leaveSession,
  type ProductApiClient,
} from "../cloud-work/connection/session.ts";

export const IDENTITY: CloudIdentity = {
  userId: "ada",
  orgId: "org",
  clerkToken: "first-token",
  apiBaseUrl: "https://api.example",
  zeroCacheUrl: "https://sync.example",
};

/** Returns a function that returns the log so far. Disposes of the desktop after the test. */
export function setUpTestWarehouseApplication(
  desktop: WarehouseApplication["desktop"] & Disposable,
  parts: Partial<WarehouseApplication> = {},
): () => string {
  const absent = () => Promise.reject(new Error("This test has none"));
  setUpWarehouseApplication({
    desktop,
    loadWarehouseHost: absent,
    agentServer: absent,
    reportIdentity: () => {},
    logCanary: () => {},
    devWorktree: undefined,
    ...parts,
  });
  const lines: string[] = [];
  const shown = (part: unknown) => (typeof part === "string" ? part : inspect(part, { depth: 9 }));
  for (const level of ["info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...line) => lines.push(line.map(shown).join(" ")));
  }
  onTestFinished(() => {
    desktop[Symbol.dispose]();
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    vi.useRealTimers();
  });
  return () => lines.join("\n");
}

/**
 * Signs in to a fake product API. It answers each call with the function for that procedure in
 * `answers`, or else with "ok".
 */
export function signInToScriptedApi(
  answers: Record<string, (input: any) => unknown> = {},
  identity: Partial<CloudIdentity> = {},
) {
  const calls: { readonly path: string; readonly input: unknown; readonly userId: string }[] = [];
  const signIn = (changes: Partial<CloudIdentity> = {}) => {
    const session = enterSession({ ...IDENTITY, ...changes });
    const { userId } = session.identity;
    const call = async (path: string, input: unknown) => {
      calls.push({ path, input, userId });
      return answers[path] ? answers[path](input) : { _tag: "ok", value: {} };
    };
    session.api ??= { query: call, mutation: call } as unknown as ProductApiClient;
  };
  signIn(identity);
  onTestFinished(() => {
    // Ends work that still waits for the previous user.
    enterSession({ ...IDENTITY, userId: "nobody" });
    leaveSession();
  });
  /** Returns the calls of procedures whose path ends with `name`. */
  const callsOf = (name: string) => calls.filter(({ path }) => path.endsWith(name));
  const inputsOf = (name: string) => callsOf(name).map(({ input }) => input);
  return { answers, signIn, callsOf, inputsOf };
}
