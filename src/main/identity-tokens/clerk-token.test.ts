import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../../platform/testing/scripted-desktop.ts";
import type { ShellState } from "../shell-state.ts";
import { createTestShell } from "../testing/scripted-shell.ts";
import { requestClerkTokenFromWindow } from "./clerk-token.ts";

const ANSWER = "desktop:clerk-token-response";
let desktop: ScriptedDesktop;
let shell: ShellState;

beforeEach(() => {
  vi.useFakeTimers();
  desktop = createScriptedDesktop({ isPackaged: true });
  shell = createTestShell(desktop);
});
afterEach(() => {
  desktop[Symbol.dispose]();
  vi.useRealTimers();
});

async function openPage(url: string) {
  const page = await desktop.openPage(url);
  shell.mainWindow = desktop.windows.all.find((window) => window.page === page);
  return page;
}

it("gives all waiting callers the one token that the page sends", async () => {
  const page = await openPage("https://app.kelto.example/");
  const requests = [requestClerkTokenFromWindow(shell), requestClerkTokenFromWindow(shell)];
  expect(page.received.map(({ channel }) => channel)).toEqual([
    "desktop:request-clerk-token",
    "desktop:request-clerk-token",
  ]);
  page.bridge.send(ANSWER, "token");
  expect(await Promise.all(requests)).toEqual(["token", "token"]);
});

it("accepts a token only from the main window, and only from a page of the product", async () => {
  const stranger = await desktop.openPage("https://app.kelto.example/");
  const page = await openPage("https://app.kelto.example/");
  const request = requestClerkTokenFromWindow(shell);
  stranger.bridge.send(ANSWER, "stolen");
  page.bridgeOf({ url: "https://elsewhere.test/", isTop: false }).send(ANSWER, "stolen");
  await vi.advanceTimersByTimeAsync(4_999);
  page.bridge.send(ANSWER, "token");
  expect(await request).toBe("token");
});

it("returns no token without a window, without a valid answer, and after five seconds", async () => {
  expect(await requestClerkTokenFromWindow(shell)).toBeNull();
  const page = await openPage("https://app.kelto.example/");
  for (const answer of [null, "", { token: "x" }]) {
    const request = requestClerkTokenFromWindow(shell);
    page.bridge.send(ANSWER, answer);
    expect(await request).toBeNull();
  }
  const request = requestClerkTokenFromWindow(shell);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(await request).toBeNull();
});
