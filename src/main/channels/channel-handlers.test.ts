import { Effect, Schema } from "effect";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { DesktopFileError } from "../../contract/desktop-contract/errors.ts";
import { ReadLocalCacheFileRangeInputSchema } from "../../contract/desktop-contract/files.ts";
import { PiHarnessFlagSchema } from "../../contract/desktop-contract/sign-in.ts";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../../platform/testing/scripted-desktop.ts";
import type { ScriptedPage } from "../../platform/testing/scripted-page.ts";
import { handleMessage, handleRequest } from "./channel-handlers.ts";

let desktop: ScriptedDesktop;
let page: ScriptedPage;
beforeEach(async () => {
  desktop = createScriptedDesktop();
  page = await desktop.openPage("https://app.example/");
});
afterEach(() => desktop[Symbol.dispose]());

it("answers a request with a valid payload, and otherwise fails naming every invalid field", async () => {
  const asked: unknown[] = [];
  handleRequest(
    desktop.pageChannels,
    "readLocalCacheFileRange",
    ReadLocalCacheFileRangeInputSchema,
    (range) => {
      asked.push(range);
      return range.start > 0
        ? new DesktopFileError({ reason: "TooLarge", message: "Too much" })
        : Effect.succeed("read");
    },
  );
  const ask = (payload: unknown) =>
    page.bridge.invoke("desktop:read-local-cache-file-range", payload);

  expect(await ask({ uri: "a", start: 0, end: 1, more: true })).toBe("read");
  await expect(ask({ uri: "a", start: 1, end: 1 })).rejects.toThrow(/^Too much$/);
  await expect(ask({ uri: "", start: -1, end: 0.5 })).rejects.toThrow(/"uri"[^]*"start"[^]*"end"/);
  expect(asked).toEqual([
    { uri: "a", start: 0, end: 1 },
    { uri: "a", start: 1, end: 1 },
  ]);
});

it("passes all values of a request to its handler", async () => {
  const asked: unknown[] = [];
  handleRequest(
    desktop.pageChannels,
    "listDcpPluginPermissions",
    Schema.String,
    (pluginId, _sender, pluginVersion) => asked.push([pluginId, pluginVersion]),
  );
  await page.bridge.invoke("desktop:dcp-list-plugin-permissions", "plugin", "1.0.0");
  expect(asked).toEqual([["plugin", "1.0.0"]]);
});

it("survives an invalid message and a listener that throws, and handles the next message", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const heard: boolean[] = [];
  handleMessage(desktop.pageChannels, "updatePiHarnessFlag", PiHarnessFlagSchema, ({ enabled }) => {
    heard.push(enabled);
    if (!enabled) throw new Error("Cannot be switched off");
  });
  for (const payload of [undefined, { enabled: "s3cret" }, { enabled: false }, { enabled: true }]) {
    page.bridge.send("desktop:update-pi-harness-flag", payload);
  }
  expect(heard).toEqual([false, true]);
  expect(logged.mock.calls.flat().map(String)).toEqual([
    "[main] A message on desktop:update-pi-harness-flag failed:",
    "Error: Cannot be switched off",
  ]);
});
