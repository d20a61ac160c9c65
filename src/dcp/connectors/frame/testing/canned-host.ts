/** A fake host for tests: runs a source like a real host, but answers requests and skips pauses. */
import { Clock, Duration, Effect, Schema } from "effect";
import { DcpExecutionResult } from "../../../contract/execution.ts";
import type { DcpFetchJsonRequest, DcpHostCapabilities } from "../../../kit/host-capabilities.ts";
import { createDcpSecretResolverFromRecord } from "../../../kit/secret-resolver.ts";
import type { FirstPartyConnector, FirstPartyContext } from "../connector.ts";

export const SECRET = "s3cr3t-K3Y-0123456789";

/** Connection settings that satisfy every connector. */
export const SETTINGS = {
  accessToken: SECRET,
  apiKey: SECRET,
  authToken: SECRET,
  cloudId: "cloud-1",
  orgSlug: "acme",
  orgId: "77",
  apiDomain: "https://desk.zoho.eu",
  propertyId: "1234",
  timeZone: "UTC",
};

export interface SeenRequest extends DcpFetchJsonRequest {
  readonly path: string;
  readonly query: Record<string, string>;
  readonly json: any;
  readonly atMs: number;
}

export interface CannedRun {
  readonly source: string;
  readonly input?: unknown;
  readonly limit?: number | undefined;
  /** Answers a request. An error makes the request fail. If absent, requests go to the network. */
  readonly answer?: (request: SeenRequest, index: number) => unknown;
  readonly secrets?: Readonly<Record<string, string>>;
  /** Null for an organisation without connections. */
  readonly settings?: Readonly<Record<string, string>> | null;
  readonly capabilities?: Partial<DcpHostCapabilities>;
  readonly context?: Partial<FirstPartyContext>;
}

export function cannedHost(connector: FirstPartyConnector) {
  return {
    run: (run: CannedRun) => withoutPauses(runSource(connector, run)),
    failure: (run: CannedRun) => withoutPauses(Effect.flip(runSource(connector, run))),
  };
}

export const runSource = Effect.fnUntraced(function* (
  connector: FirstPartyConnector,
  run: CannedRun,
) {
  const { context, requests } = cannedContext(run);
  const input = yield* connector.normalizeInput(run.input ?? {}, context);
  const content = yield* connector.render(input, context);
  const { keyParts } = yield* connector.fingerprint(input, context);
  const result = yield* connector.execute(input, context, { limit: run.limit });
  yield* Effect.orDie(Schema.decodeUnknown(DcpExecutionResult)(result));
  return { ...result, content, keyParts, requests, diagnostics: result.metadata?.diagnostics };
});

export function cannedContext({
  source,
  answer,
  secrets = {},
  settings = SETTINGS,
  ...run
}: CannedRun) {
  const requests: SeenRequest[] = [];
  const fetchJson = Effect.fnUntraced(function* (request: DcpFetchJsonRequest) {
    const { pathname, searchParams } = new URL(request.url);
    const seen = {
      ...request,
      path: pathname,
      query: Object.fromEntries(searchParams),
      json: JSON.parse(request.body ?? "null"),
      atMs: yield* Clock.currentTimeMillis,
    };
    const body = answer?.(seen, requests.push(seen) - 1);
    return yield* body instanceof Error ? Effect.fail<unknown>(body) : Effect.succeed(body);
  });
  const context: FirstPartyContext = {
    orgId: "org-1",
    now: new Date("2026-08-01T12:00:00Z"),
    sourceKey: source,
    secrets: createDcpSecretResolverFromRecord(secrets),
    capabilities: {
      ...(answer && { fetchJson }),
      resolveConnectionConfig: () => Effect.succeed(settings),
      resolveConnectionToken: () => Effect.succeed(settings?.accessToken ?? null),
      ...run.capabilities,
    },
    ...run.context,
  };
  return { context, requests };
}

export function withoutPauses<Value, Failure>(
  operation: Effect.Effect<Value, Failure>,
): Promise<Value> {
  return Effect.runPromise(Effect.withClock(operation, leapingClock()));
}

/** A clock that starts at 0, and jumps to the end of the next pause when nothing else runs. */
function leapingClock(): Clock.Clock {
  let nowMs = 0;
  const sleepers: Array<{ readonly wakesAtMs: number; readonly wake: () => void }> = [];
  const leap = () => {
    sleepers.sort((a, b) => a.wakesAtMs - b.wakesAtMs);
    const next = sleepers.shift();
    if (next === undefined) return;
    nowMs = next.wakesAtMs;
    next.wake();
  };
  return {
    ...Clock.make(),
    unsafeCurrentTimeMillis: () => nowMs,
    unsafeCurrentTimeNanos: () => BigInt(Math.round(nowMs * 1_000_000)),
    currentTimeMillis: Effect.sync(() => nowMs),
    currentTimeNanos: Effect.sync(() => BigInt(Math.round(nowMs * 1_000_000))),
    sleep: (duration) =>
      Effect.async((resume) => {
        const wake = () => resume(Effect.void);
        sleepers.push({ wakesAtMs: nowMs + Duration.toMillis(duration), wake });
        setImmediate(leap);
      }),
  };
}

export function times<Item>(length: number, item: (index: number) => Item): Item[] {
  return Array.from({ length }, (_, index) => item(index));
}
