import { Clock, Duration, Effect } from "effect";
import { expect, it, onTestFinished, vi } from "vitest";
import { kalshiConnector } from "../kalshi/connector.ts";
import { sentryConnector } from "../sentry/connector.ts";
import { stripeConnector } from "../stripe/connector.ts";
import { requestPacer } from "./request-pacer.ts";
import { SETTINGS, runSource, withoutPauses } from "./testing/canned-host.ts";
import { SAMPLES } from "./testing/sample-answers.ts";

it.each([
  { connector: kalshiConnector, source: "markets", starts: [0, 120, 240] },
  { connector: sentryConnector, source: "logs", starts: [0, 100, 0] },
  { connector: stripeConnector, source: "prices", starts: [0, 60, 0] },
])(
  "starts three runs of $source at $starts ms, the third of them for another account",
  async ({ connector, source, starts }) => {
    const { answer } = SAMPLES[connector.manifest.connectorId]!;
    const accounts = [
      SETTINGS,
      SETTINGS,
      { ...SETTINGS, apiKey: "another key", orgSlug: "another" },
    ];
    const runs = await withoutPauses(
      Effect.forEach(accounts, (settings) => runSource(connector, { source, answer, settings }), {
        concurrency: "unbounded",
      }),
    );
    expect(runs.map(({ requests }) => requests[0]?.atMs)).toEqual(starts);
  },
);

it.each([-3_600_000, 3_600_000])(
  "keeps the interval between requests when the system clock is changed by %i ms",
  (correctionMs) => {
    const waitsMs: number[] = [];
    const clock = Clock.make();
    vi.spyOn(clock, "sleep").mockImplementation((wait) =>
      Effect.sync(() => void waitsMs.push(Duration.toMillis(wait))),
    );
    const pace = Effect.withClock(requestPacer(600_000)("key"), clock);
    Effect.runSync(pace);
    vi.setSystemTime(Date.now() + correctionMs);
    onTestFinished(() => void vi.useRealTimers());
    Effect.runSync(pace);
    expect(waitsMs.map((waitMs) => Math.round(waitMs / 60_000))).toEqual([0, 10]);
  },
);
