import { expect, it } from "vitest";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import { createTestShell } from "../testing/scripted-shell.ts";
import {
  clearFreshDesktopAuthAfterSignIn,
  consumeFreshDesktopAuthRequired,
  setFreshDesktopAuthInProgress,
} from "./fresh-sign-in-required.ts";

it("requires a fresh sign-in, even after a restart, until the user has signed in", () => {
  using desktop = createScriptedDesktop();
  const first = createTestShell(desktop);
  expect(consumeFreshDesktopAuthRequired(first)).toBe(false);
  setFreshDesktopAuthInProgress(first);

  const second = createTestShell(desktop);
  expect(consumeFreshDesktopAuthRequired(second)).toBe(true);
  expect(consumeFreshDesktopAuthRequired(second)).toBe(true);
  clearFreshDesktopAuthAfterSignIn(second);
  expect(consumeFreshDesktopAuthRequired(second)).toBe(false);
  expect(consumeFreshDesktopAuthRequired(createTestShell(desktop))).toBe(false);
});
