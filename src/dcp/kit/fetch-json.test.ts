/*
 * Runs `dcpFetchJson` against a local HTTP server that is started anew for each test. The server
 * looks up the path in a table of answers and stays silent if it finds none, which the timeout
 * test relies on. Failures are turned into values, so that the tests can inspect the error's
 * fields and message.
 */
import { Effect, Fiber, TestClock, TestContext } from "effect";
import { beforeEach, describe, expect, it } from "vitest";
import { loopbackServer } from "../../base/testing/loopback-server.ts";
import { dcpFetchJson } from "./fetch-json.ts";

/**
 * The body of `/missing` starts with a space and is longer than the 2,000 characters that are
 * kept. Without the space, 1,999 are left to quote.
 */
const answers: Record<string, [status: number, body?: string]> = {
  "/rows": [200, '{"rows":[1]}'],
  "/nothing": [204],
  "/page": [200, "<html>"],
  "/missing": [404, ` ${"x".repeat(5_000)}`],
  "/denied": [403, "no scope"],
  "/broken": [500, " "],
};

let base: string;
/**
 * Called for each request, before the answer. The timeout test replaces it to learn that its
 * request has arrived.
 */
let onRequest = () => {};
beforeEach(async () => {
  const server = await loopbackServer((request, response) => {
    onRequest();
    const answer = answers[request.url!];
    if (answer) response.writeHead(answer[0]).end(answer[1]);
    // Other requests never get an answer.
  });
  base = server.url;
});

/**
 * `Effect.flip` swaps error and result, so the promise resolves with the error and rejects if the
 * call succeeds.
 */
const fails = (path: string, formatError?: () => string) =>
  Effect.runPromise(Effect.flip(dcpFetchJson({ url: base + path, formatError })));

describe("dcpFetchJson", () => {
  it("returns the parsed body, or null if there is none", async () => {
    expect(await Effect.runPromise(dcpFetchJson({ url: `${base}/rows` }))).toEqual({ rows: [1] });
    expect(await Effect.runPromise(dcpFetchJson({ url: `${base}/nothing` }))).toBeNull();
  });

  it("explains an HTTP error, and quotes the beginning of the vendor's answer", async () => {
    expect(await fails("/missing")).toMatchObject({
      url: `${base}/missing`,
      status: 404,
      message: `The requested resource was not found, or the connector cannot access it. Vendor response: ${"x".repeat(1_999)}`,
    });
    // The answer's body is blank, so nothing is quoted.
    expect((await fails("/broken")).message).toBe(
      "The vendor returned HTTP 500 Internal Server Error.",
    );
    expect((await fails("/denied", () => "Share it.")).message).toBe(
      "Share it. Vendor response: no scope",
    );
  });

  it("names the URL if there is no valid answer", async () => {
    expect((await fails("/page")).message).toMatch(`DCP fetch failed on ${base}/page: `);
    expect(
      (await Effect.runPromise(Effect.flip(dcpFetchJson({ url: "nowhere" })))).message,
    ).toMatch("DCP fetch failed on nowhere: ");
  });

  it("gives up after 30 seconds", async () => {
    const asked = new Promise<void>((resolve) => (onRequest = resolve));
    const error = await Effect.runPromise(
      Effect.gen(function* () {
        const call = yield* Effect.fork(Effect.flip(dcpFetchJson({ url: `${base}/silence` })));
        yield* Effect.promise(() => asked);
        // The test clock moves only after the request has arrived, when the timeout is already
        // running. If it moved earlier, the timeout would start from the later time and never end.
        yield* TestClock.adjust("30 seconds");
        return yield* Fiber.join(call);
      }).pipe(Effect.provide(TestContext.TestContext)),
    );
    expect(error.message).toBe(`DCP fetch failed on ${base}/silence: No answer within 30 seconds`);
  });
});
