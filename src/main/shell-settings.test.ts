import { expect, it } from "vitest";
import { readShellSettings } from "./shell-settings.ts";

const OPTIONS = {
  isPackaged: false,
  env: {},
  platform: "linux",
  userData: "/data",
  mainScripts: "/application",
  worktreeSlug: "test",
  isHotRestart: false,
} as const;

it.each([
  { env: {}, isPackaged: true, origin: "https://app.kelto.example" },
  {
    env: { DESKTOP_APP_ORIGIN: "https://a.example/x", PUBLIC_APP_URL: "https://b.example" },
    isPackaged: true,
    origin: "https://a.example",
  },
  {
    env: { DESKTOP_APP_ORIGIN: "localhost:3000", PUBLIC_APP_URL: "https://b.example/app" },
    isPackaged: true,
    origin: "https://b.example",
  },
  {
    env: { DESKTOP_APP_ORIGIN: "https://a.example", VITE_PORT: "6000" },
    isPackaged: false,
    origin: "http://localhost:6000",
  },
])(
  "with the variables $env, links open pages of $origin (packaged: $isPackaged)",
  ({ env, isPackaged, origin }) => {
    expect(readShellSettings({ ...OPTIONS, isPackaged, env }).appOrigin).toBe(origin);
  },
);

it("uses a URL scheme without digits, because xdg-open could take its links for files", () => {
  const { urlScheme } = readShellSettings({ ...OPTIONS, worktreeSlug: "work-2-kelto10" });
  expect(urlScheme).toBe("halvex-dev-work-two-keltoonezero");
});
