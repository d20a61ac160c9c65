import { expect, it } from "vitest";
import { readShellSettings } from "./shell-settings.ts";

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
])("links lead to $origin with $env, packaged: $isPackaged", ({ env, isPackaged, origin }) => {
  const { appOrigin } = readShellSettings({
    isPackaged,
    env,
    platform: "linux",
    userData: "/data",
    mainScripts: "/application",
    worktreeSlug: "test",
    isHotRestart: false,
  });
  expect(appOrigin).toBe(origin);
});
