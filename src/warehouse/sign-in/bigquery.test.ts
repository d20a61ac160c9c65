/*
 * Tests the BigQuery sign-in from `ensureBigQueryAccessToken` down to the loopback callback, with
 * a local server in Google's place and a scripted desktop in place of the browser. A test changes
 * Google's behaviour by assigning `google`, and the user's by calling `inBrowser`. Each page
 * opened through `inBrowser` adds one promise to `shown`, so its length counts the sign-ins. Tests
 * that move the clock fake only the timers they name, because the requests are real and need the
 * event loop.
 */
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { connect, createServer } from "node:net";
import { text } from "node:stream/consumers";
import { beforeEach, expect, it, vi } from "vitest";
import type { Route } from "../../../dev/product/route.ts";
import { holdSignInPorts, TURN_WAIT_MS } from "../../../dev/testing/sign-in-ports.ts";
import { googleSignInRoute } from "../../../dev/vendors/google-sign-in.ts";
import { answerSignInPage } from "../../../dev/vendors/oauth.ts";
import { loopbackServer } from "../../base/testing/loopback-server.ts";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../../platform/testing/scripted-desktop.ts";
import { userDataPath } from "../application.ts";
import { setExternalAuthBrowserSuppressed } from "../preferences/sign-in-browser.ts";
import { setUpTestWarehouseApplication } from "../testing/test-application.ts";
import { ensureBigQueryAccessToken, signOutBigQuery } from "./bigquery.ts";

const CALLBACK = "http://127.0.0.1:39271/oauth2callback";

let desktop: ScriptedDesktop;
let log: () => string;
let google: Route;
/** The page that the browser showed at the end of each sign-in. */
let shown: Promise<string>[];
beforeEach(holdSignInPorts, TURN_WAIT_MS);
beforeEach(async () => {
  desktop = createScriptedDesktop();
  log = setUpTestWarehouseApplication(desktop);
  google = googleSignInRoute();
  shown = [];
  // The arrow function looks up `google` for each request, so a test can replace the route while
  // the server runs.
  const { url } = await loopbackServer((request, response) => google(request, response));
  vi.stubEnv("KELTO_DEV_GOOGLE_URL", url);
  vi.stubEnv("BIGQUERY_OAUTH_CLIENT_ID", "client");
  vi.stubEnv("BIGQUERY_OAUTH_CLIENT_SECRET", "client-s3cret");
  inBrowser((page) => answerSignInPage(page, "Allow"));
});
const inBrowser = (act: (page: string) => Promise<string>) => {
  // Returns nothing, so the sign-in cannot wait for the page. Its outcome is kept in `shown`.
  desktop.openAddress = (page) => void shown.push(act(page));
};
const visit = async (url: string) => (await fetch(url)).text();
const stateOf = (page: string) => new URL(page).searchParams.get("state");

it("signs in once for all waiting callers, and stores the token encrypted", async () => {
  const tokens = await Promise.all([ensureBigQueryAccessToken(), ensureBigQueryAccessToken()]);
  // The first two calls overlap and share one sign-in. This one comes later and gets the stored
  // token.
  tokens.push(await ensureBigQueryAccessToken());
  expect(new Set(tokens).size).toBe(1);
  expect(await Promise.all(shown)).toEqual([expect.stringContaining("Authentication successful!")]);
  // `latin1` maps every byte to one character, so a token left in plain text would be found even
  // among binary data.
  const file = readFileSync(userDataPath("bigquery-cache", "token.json"), "latin1");
  expect(file + log()).not.toMatch(/stand-in-(google|refresh)/);

  signOutBigQuery();
  // The second call finds no file, which must not be an error.
  signOutBigQuery();
  expect(await ensureBigQueryAccessToken()).not.toBe(tokens[0]);
});

it("renews a token in its last half hour, and signs in again if that is refused", async () => {
  // Real timers keep the requests going while the date jumps.
  vi.useFakeTimers({ toFake: ["Date"] });
  const after = (minutes: number) => {
    vi.advanceTimersByTime(minutes * 60_000);
    return ensureBigQueryAccessToken();
  };
  // The steps run in order and their minutes add up. If a token lasts an hour, 31 minutes are left
  // after 29, so it is kept. After 2 more, 29 are left, which is below the margin of 30, so it is
  // renewed.
  const [first, kept, second, third] = [
    await after(0),
    await after(29),
    await after(2),
    await after(31),
  ];
  expect([kept === first, new Set([first, second, third]).size, shown.length]).toEqual([
    true,
    3,
    1,
  ]);

  const working = google;
  google = async (request, response) => {
    // Only the refresh is refused. The sign-in that follows needs the working route again.
    google = working;
    // Echoes the form, which holds the refresh token and client secret, to check that neither
    // reaches the log.
    response.writeHead(400).end(`Bad request: ${await text(request)}`);
    return true;
  };
  await after(31);
  expect(shown).toHaveLength(2);
  expect(log()).toContain("will re-authenticate: Token refresh failed (400): Bad request");
  expect(log()).not.toMatch(/stand-in-refresh|s3cret/);
});

it("opens no sign-in page while Google is unavailable, but retries for a minute", async () => {
  const first = await ensureBigQueryAccessToken();
  // `setImmediate` stays real, because `outcome` uses it to let requests proceed.
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
  const working = google;
  let refusals = 0;
  google = async (_request, response) => {
    refusals += 1;
    response.writeHead(503).end("Try again later");
    return true;
  };
  vi.advanceTimersByTime(31 * 60_000);
  // The token is ageing but still valid, so one refusal is enough to fall back on it.
  expect([await ensureBigQueryAccessToken(), refusals]).toEqual([first, 1]);

  // Now 61 minutes have passed and the old token is no longer usable, so the renewal is retried.
  vi.advanceTimersByTime(30 * 60_000);
  const outcome = async () => {
    let ended: string | undefined;
    // Not awaited, because the loop below must move the clock while the call waits between its
    // tries.
    ensureBigQueryAccessToken().then(
      (token) => (ended = token),
      (error: unknown) => (ended = String(error)),
    );
    while (ended === undefined) {
      vi.advanceTimersByTime(500);
      // A request within this process needs far fewer than 50 rounds of the event loop.
      for (let round = 0; round < 50; round += 1) await new Promise(setImmediate);
    }
    return ended;
  };
  expect(await outcome()).toContain("Token refresh failed (503): Try again later");
  expect(refusals).toBeGreaterThan(5);
  // This timer is fake too, so it fires while `outcome` advances the clock: Google recovers after
  // 20 seconds, within the time for retries.
  setTimeout(() => (google = working), 20_000);
  expect(await outcome()).toContain("stand-in-google");
  expect(shown).toHaveLength(1);
});

it("renews a token that BigQuery refuses, even if it has not expired", async () => {
  const first = await ensureBigQueryAccessToken();
  // Both callers report the same token, as parallel queries would.
  const [second, third] = await Promise.all([
    ensureBigQueryAccessToken({ refused: first }),
    ensureBigQueryAccessToken({ refused: first }),
  ]);
  expect([second, third]).not.toContain(first);
  // A late report about the first token must not cost the second one, which is already stored.
  expect(await ensureBigQueryAccessToken({ refused: first })).toBe(second);
  expect(shown).toHaveLength(1);
});

it("opens one page for all callers after the sign-in was revoked, even late ones", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  await ensureBigQueryAccessToken();
  vi.advanceTimersByTime(3_600_000);
  const working = google;
  const signedIn = Promise.withResolvers<void>();
  let refusals = 0;
  google = async (request, response) => {
    // GET requests pass, so the sign-in page works. After two refusals, so does the code exchange.
    if (request.method === "GET" || refusals === 2) return working(request, response);
    // Holds back the late caller's refusal until the sign-in is finished. That caller must then
    // use the new token instead of opening a third page.
    if ((refusals += 1) === 2) await signedIn.promise;
    response.writeHead(400).end("invalid_grant");
    return true;
  };
  inBrowser(async (page) => {
    const late = ensureBigQueryAccessToken();
    // Waits until the late caller's refresh has reached the server, so that it overlaps the
    // sign-in.
    await expect.poll(() => refusals).toBe(2);
    const answer = await answerSignInPage(page, "Allow");
    signedIn.resolve();
    await late;
    return answer;
  });
  await ensureBigQueryAccessToken();
  // Also fails the test if the late caller was rejected, because the page's promise awaits it.
  await Promise.all(shown);
  expect(shown).toHaveLength(2);
});

it("stays signed out if the user signs out while the token is being renewed", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  await ensureBigQueryAccessToken();
  vi.advanceTimersByTime(3_600_000);
  const refreshing = ensureBigQueryAccessToken();
  // Runs before the refresh can be answered. The waiting caller still gets its token, but the file
  // must not come back.
  signOutBigQuery();
  await refreshing;
  expect(existsSync(userDataPath("bigquery-cache", "token.json"))).toBe(false);
});

// The second case lacks `state`, but counts because a request without `sec-fetch-dest` is taken
// for a page.
it.each([
  { query: "error=access_denied&state=STATE", message: "OAuth error: access_denied" },
  { query: "error=access_denied", message: "OAuth error: access_denied" },
  { query: "state=STATE", message: "No authorization code received" },
  { query: "state=STATE&code=made-up", message: "Token exchange failed (400)" },
])(
  "a callback with '$query' fails all waiting callers, and the next sign-in works",
  async ({ query, message }) => {
    inBrowser(async (page) => {
      // A stray request gets its answer and leaves the sign-in open for the real callback.
      expect(await visit("http://127.0.0.1:39271/favicon.ico")).toBe("Not found");
      return visit(`${CALLBACK}?${query.replace("STATE", stateOf(page)!)}`);
    });
    const waiting = [ensureBigQueryAccessToken(), ensureBigQueryAccessToken()];
    await Promise.all(waiting.map((one) => expect(one).rejects.toThrow(message)));
    expect(await Promise.all(shown)).toEqual([expect.stringContaining("Authentication failed")]);

    inBrowser((page) => answerSignInPage(page, "Allow"));
    await expect(ensureBigQueryAccessToken()).resolves.toContain("stand-in-google");
  },
);

it("ignores callbacks that other web pages make the browser send", async () => {
  // An error without `state` would count on a page, so this header is what makes the first request
  // foreign.
  const image = { headers: { "sec-fetch-dest": "image" } };
  inBrowser(async (page) => {
    const answers = await Promise.all([
      fetch(`${CALLBACK}?error=x`, image),
      fetch(`${CALLBACK}?error=x&state=guessed`),
      fetch(`${CALLBACK}?code=c&state=guessed`),
      fetch(`${CALLBACK}?code=c`),
      fetch(CALLBACK),
    ]);
    for (const answer of answers) expect(await answer.text()).toContain("Authentication failed");
    // Still succeeds, so none of the five requests ended the sign-in.
    return answerSignInPage(page, "Allow");
  });
  await expect(ensureBigQueryAccessToken()).resolves.toContain("stand-in-google");
});

it("closes idle connections, and does not wait for the command that opens the page", async () => {
  const spareClosed = Promise.withResolvers<unknown>();
  desktop.openAddress = async (page) => {
    // This connection never sends a request, so it stays open until the server closes it.
    // `resume()` is needed for the socket to reach its `close` event.
    const spare = connect(39271, "127.0.0.1").resume().on("close", spareClosed.resolve);
    await once(spare, "connect");
    await answerSignInPage(page, "Allow");
    // Never settles, like a command that runs as long as the browser does.
    await new Promise(() => {});
  };
  await expect(ensureBigQueryAccessToken()).resolves.toContain("stand-in-google");
  await spareClosed.promise;
});

it("gets the token even if the user closes the tab too early", async () => {
  const tab = new AbortController();
  google = async (_request, response) => {
    tab.abort();
    // Google answers only after the browser's request has failed, so the callback's connection is
    // gone before the token arrives.
    await Promise.allSettled(shown);
    response.end('{"access_token":"late","expires_in":3600}');
    return true;
  };
  inBrowser((page) =>
    fetch(`${CALLBACK}?code=c&state=${stateOf(page)}`, tab).then(() => "", String),
  );
  expect(await ensureBigQueryAccessToken()).toBe("late");
});

it("works without a keyring, but needs a sign-in for each call", async () => {
  desktop.secretStorage.isAvailable = false;
  // The token cannot be stored, so the second call finds none and signs in again.
  expect(await ensureBigQueryAccessToken()).not.toBe(await ensureBigQueryAccessToken());
  expect(log()).toContain("[bigquery-auth] Failed to save token cache:");
});

it("reports why a sign-in failed, such as a taken port or a missing OAuth client", async () => {
  const other = createServer().listen(39_271, "127.0.0.1");
  await once(other, "listening");
  await expect(ensureBigQueryAccessToken()).rejects.toThrow("needs port 39271");
  // Frees the port, which the next sign-in needs.
  await once(other.close(), "close");

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // Opening the page moves the clock by the whole limit of 5 minutes, so the sign-in times out
  // without a callback.
  desktop.openAddress = () => void vi.advanceTimersByTime(300_000);
  await expect(ensureBigQueryAccessToken()).rejects.toThrow("OAuth flow timed out after 5 minutes");

  await setExternalAuthBrowserSuppressed(true);
  await expect(ensureBigQueryAccessToken()).rejects.toMatchObject({
    name: "ExternalAuthBrowserSuppressedError",
  });

  // Pages are still suppressed here, yet the missing client is reported, because it is checked
  // first.
  vi.stubEnv("BIGQUERY_OAUTH_CLIENT_SECRET", "");
  await expect(ensureBigQueryAccessToken()).rejects.toThrow("not configured for this build");
});
