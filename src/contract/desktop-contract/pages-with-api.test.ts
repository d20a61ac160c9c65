import { describe, expect, it } from "vitest";
import { shouldExposeDesktopApi } from "./pages-with-api.ts";

describe("shouldExposeDesktopApi", () => {
  it.each([
    "http://localhost:5173/",
    "https://127.0.0.1/login",
    "http://[::1]:4321/desktop",
    "http://my-branch.localhost:5173/reports",
    "https://app.kelto.example/chat/1",
    "https://app.kelto.example/loginx",
    "https://deep.app.halvex-labs.example/",
    "https://kelto.example/desktop",
    "https://www.halvex.example/desktop-auth/done",
    "https://auth.kelto.example/redirect",
  ])("gives the desktop API to %s", (url) => {
    expect(shouldExposeDesktopApi(url)).toBe(true);
  });

  it.each([
    "file:///etc/passwd",
    "ws://localhost:5173/",
    "no url",
    "http://app.kelto.example/",
    "https://app.kelto.example/login",
    "https://app.kelto.example/sign-up/step/2",
    "https://kelto.example/",
    "https://www.kelto.example/desktopx",
    "https://auth.halvex.example/login",
    "https://clerk.halvex.example/desktop",
    "https://notkelto.example/desktop",
    "https://kelto.example.evil.test/desktop",
    "https://localhost.evil.test/",
  ])("refuses the desktop API to %s", (url) => {
    expect(shouldExposeDesktopApi(url)).toBe(false);
  });
});
