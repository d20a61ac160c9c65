/*
 * Drives the application's channels from a scripted page, as the real page would through its
 * bridge. Each test gets a new desktop, shell and page, and checks either the answer to a request
 * or the state that a one-way message leaves in the shell.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../platform/testing/scripted-desktop.ts";
import type { ScriptedPage } from "../platform/testing/scripted-page.ts";
import { registerAppChannels } from "./app-channels.ts";
import type { ShellState } from "./shell-state.ts";
import { createTestShell } from "./testing/scripted-shell.ts";

let desktop: ScriptedDesktop;
let page: ScriptedPage;
let shell: ShellState;
beforeEach(async () => {
  // This version must come back unchanged from the page's question about the application.
  desktop = createScriptedDesktop({ version: "1.2.3" });
  shell = createTestShell(desktop);
  registerAppChannels(shell);
  page = await desktop.openPage("https://app.example/");
});
afterEach(() => desktop[Symbol.dispose]());

it("tells the page the platform, version and link scheme, and always the same analytics id", async () => {
  expect(await page.bridge.invoke("desktop:get-info")).toEqual({
    platform: process.platform,
    arch: process.arch,
    version: "1.2.3",
    desktopProtocol: "halvex-dev-test",
  });
  // Asked twice, because the id must be kept and not generated for each request.
  const identity = await page.bridge.invoke("desktop:get-analytics");
  expect(identity).toEqual({ distinctId: expect.stringMatching(/^[0-9a-f-]{36}$/) as string });
  expect(await page.bridge.invoke("desktop:get-analytics")).toEqual(identity);
});

it("opens only allowed addresses in the system browser", async () => {
  // Keeps warnings out of the test output; they are not checked.
  vi.spyOn(console, "warn").mockReturnValue();
  const open = (url: string) => page.bridge.invoke("desktop:open-external-url", url);
  expect(await open("https://docs.example/")).toEqual({ success: true });
  // A valid but disallowed address is answered with success: false, whereas the file address below
  // makes the request itself fail. Neither reaches the browser.
  expect(await open("http://elsewhere.example/")).toEqual({ success: false });
  await expect(open("file:///etc/passwd")).rejects.toThrow("Expected a valid URL");
  expect(desktop.recorded.openedUrls).toEqual(["https://docs.example/"]);
});

it("remembers that the page must sign in again, and that it is switching organisations", async () => {
  const isRequired = () => page.bridge.invoke("desktop:get-fresh-desktop-auth-required");
  // Shows the starting state, so that the later true can only come from the message.
  expect(await isRequired()).toBe(false);
  page.bridge.send("desktop:mark-fresh-desktop-auth-required");
  page.bridge.send("desktop:mark-org-switch-in-flight");
  expect(await isRequired()).toBe(true);
  // The switch is stored as an end time in milliseconds, so it has to lie in the future.
  expect(shell.orgSwitchEndsAt).toBeGreaterThan(Date.now());
});
