import { PassThrough } from "node:stream";
import { setImmediate } from "node:timers/promises";
import { expect, it, vi } from "vitest";
import type { BrowserWindow } from "./browser-windows.ts";
import { watchDepartures } from "./departures.ts";
import { openDevToolsPipe } from "./devtools-pipe.ts";

it("waits for the loaded page, even if the new window's empty page comes late", async () => {
  const fromBrowser = new PassThrough();
  const devTools = openDevToolsPipe(new PassThrough(), fromBrowser);
  const say = (message: object) => fromBrowser.write(`${JSON.stringify(message)}\0`);
  const show = async (frame: object) => {
    say({ method: "Page.frameNavigated", params: { frame: { loaderId: "1", ...frame } } });
    say({ method: "Page.domContentEventFired", params: {} });
    await setImmediate();
  };
  const window = { devTools, emptyPageMark: "#empty", closed: new Promise(() => {}) };
  const settings = { stopsNavigation: () => false, ready: Promise.resolve(), isHeadless: true };
  const loaded = vi.fn<() => void>();
  void watchDepartures(window as BrowserWindow, settings)
    .load("https://a.test/")
    .then(loaded);

  say({ id: 1, result: { loaderId: "1" } });
  await show({ url: "data:text/html,", urlFragment: "#empty" });
  expect(loaded).not.toHaveBeenCalled();
  await show({ url: "https://a.test/" });
  expect(loaded).toHaveBeenCalled();
});
