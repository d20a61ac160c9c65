/**
 * Tests the listener with the real client of the product API, and a fake sync client. The
 * end-to-end test uses the real one.
 */
import type { IncomingHttpHeaders } from "node:http";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { loopbackServer } from "../../../base/testing/loopback-server.ts";
import { createScriptedDesktop } from "../../../platform/testing/scripted-desktop.ts";
import { IDENTITY, setUpTestWarehouseApplication } from "../../testing/test-application.ts";
import { authorizeDcpSecretHostApproval } from "../connection/secret-approval.ts";
import { currentSession, setClerkTokenProvider } from "../connection/session.ts";
import { openSyncConnection } from "../connection/sync-connection.ts";
import { initDesktopZero, stopDesktopZero, updateDesktopZeroClerkToken } from "./listener.ts";

vi.mock("../connection/sync-connection.ts", () => ({
  openSyncConnection: vi.fn<typeof openSyncConnection>(),
}));

let log: () => string;
let events: string[];
let needsRestart: (reason: string) => void;
let reported: unknown;
beforeEach(() => {
  events = [];
  log = setUpTestWarehouseApplication(createScriptedDesktop({ version: "1.2.3" }), {
    reportIdentity: (identity) => (reported = identity),
  });
  setClerkTokenProvider(async () => null);
  vi.mocked(openSyncConnection).mockImplementation(
    ({ identity: { orgId, clerkToken } }, restart) => {
      if (orgId === "broken") throw new Error("No such schema");
      needsRestart = restart;
      events.push(`open ${orgId} with ${clerkToken}`);
      return {
        watch: () => () => {},
        connectWith: (token) => events.push(`connect with ${token}`),
        close: async () => void events.push(`close ${orgId}`),
      };
    },
  );
});
afterEach(async () => {
  stopDesktopZero();
  await expect.poll(currentSession).toBeUndefined();
});

it("starts and stops in order, and keeps its client if only the token changes", async () => {
  updateDesktopZeroClerkToken("too early");
  initDesktopZero({ ...IDENTITY, orgId: "broken" });
  initDesktopZero(IDENTITY);
  initDesktopZero({ ...IDENTITY, clerkToken: "second-token" });
  initDesktopZero({ ...IDENTITY, orgId: "other" });
  await expect.poll(log).toContain("Initialized for org other");
  expect(events).toEqual([
    "open org with first-token",
    "connect with second-token",
    "close org",
    "open other with first-token",
  ]);
  expect(log()).toContain("Lifecycle operation failed: init Error: No such schema");
  expect(log()).not.toContain("-token");
  expect(reported).toEqual({ userId: "ada", orgId: "other" });

  stopDesktopZero();
  await expect.poll(() => reported).toBeUndefined();
  expect(events.at(-1)).toBe("close other");
});

it("restarts a lost client once with the newest token, unless the user has changed", async () => {
  initDesktopZero(IDENTITY);
  await expect.poll(log).toContain("Initialized");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const session = currentSession()!;
  needsRestart("lost");
  needsRestart("lost");
  updateDesktopZeroClerkToken("newest");
  expect(vi.getTimerCount()).toBe(1);
  vi.advanceTimersByTime(1_000);
  await expect.poll(() => events.slice(2)).toEqual(["close org", "open org with newest"]);
  expect([currentSession() === session, session.ended.aborted]).toEqual([true, false]);

  needsRestart("lost");
  initDesktopZero({ ...IDENTITY, userId: "grace", orgId: "other" });
  vi.advanceTimersByTime(1_000);
  await expect.poll(log).toContain("Skipping scheduled recovery because auth changed");
  expect(events.slice(4)).toEqual(["close org", "open other with first-token"]);
  expect(session.ended.aborted).toBe(true);
});

it("approves a secret's host only if the cloud confirms that an administrator asks", async () => {
  const approve = authorizeDcpSecretHostApproval;
  await expect(approve()).rejects.toThrow("Authenticated desktop session required");
  let actorId: string | undefined = "ada";
  const asked: IncomingHttpHeaders[] = [];
  const { url } = await loopbackServer(({ headers }, response) => {
    asked.push(headers);
    if (actorId === undefined) return response.writeHead(403).end("Not an administrator");
    response.end(JSON.stringify([{ result: { data: { json: { actorId } } } }]));
  });
  initDesktopZero({ ...IDENTITY, apiBaseUrl: url });
  await expect.poll(log).toContain("Initialized");

  expect(await approve()).toEqual({ actorId: "ada" });
  setClerkTokenProvider(async () => "fresh");
  actorId = "grace";
  await expect(approve()).rejects.toThrow("identity did not match the desktop session");
  setClerkTokenProvider(() => Promise.reject(new Error("The window has gone")));
  actorId = undefined;
  await expect(approve()).rejects.toThrow("Organization administrator authorization failed");
  expect(asked).toMatchObject([
    { authorization: "Bearer first-token", "x-kelto-client-version": "1.2.3" },
    { authorization: "Bearer fresh", "x-kelto-client-surface": "desktop" },
    { authorization: "Bearer fresh", "x-kelto-client-name": "kelto-desktop-main" },
  ]);
});
