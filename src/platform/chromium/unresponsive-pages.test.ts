import { PassThrough } from "node:stream";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { BrowserWindow } from "./browser-windows.ts";
import { openDevToolsPipe } from "./devtools-pipe.ts";
import { watchUnresponsivePage } from "./unresponsive-pages.ts";

/** Parameters of the browser's events about the request of a document. */
const DOCUMENT = { requestId: "r", type: "Document", frameId: "top" };

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** Watches a page that answers only while it does not hang. */
function watch() {
  const [toBrowser, fromBrowser] = [new PassThrough(), new PassThrough()];
  const reports: AbortSignal[] = [];
  const closed = Promise.withResolvers<void>();
  const unanswered: number[] = [];
  let hangs = false;
  const say = async (message: object) => {
    fromBrowser.write(`${JSON.stringify(message)}\0`);
    await vi.advanceTimersByTimeAsync(0);
  };
  const answer = async () => {
    for (const id of unanswered.splice(0)) await say({ id, result: {} });
  };
  toBrowser.on("data", (sent: Buffer) => {
    unanswered.push((JSON.parse(sent.toString().slice(0, -1)) as { id: number }).id);
    if (!hangs) void answer();
  });
  const devTools = openDevToolsPipe(toBrowser, fromBrowser);
  const window = { devTools, targetId: "top", closed: closed.promise };
  watchUnresponsivePage(window as BrowserWindow, (isOver) => reports.push(isOver));
  return {
    reports,
    close: closed.resolve,
    hang: () => (hangs = true),
    goOn: async () => {
      hangs = false;
      await answer();
    },
    tell: (method: string) => say({ method, params: DOCUMENT }),
    pass: (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1_000),
  };
}

describe("a page", () => {
  it("is reported after about 15 seconds without an answer, and then each minute", async () => {
    const page = watch();
    await page.pass(60);
    page.hang();
    await page.pass(15);
    expect(page.reports).toHaveLength(0);
    await page.pass(10);
    expect(page.reports.map(({ aborted }) => aborted)).toEqual([false]);
    await page.pass(60);
    expect(page.reports.map(({ aborted }) => aborted)).toEqual([true, false]);
    await page.goOn();
    expect(page.reports.map(({ aborted }) => aborted)).toEqual([true, true]);
    await page.pass(300);
    expect(page.reports).toHaveLength(2);
  });

  it.each([
    {
      when: "shows a dialog",
      begin: "Page.javascriptDialogOpening",
      end: ["Page.javascriptDialogClosed"],
    },
    {
      when: "waits for a server",
      begin: "Network.requestWillBeSent",
      end: ["Network.responseReceived"],
    },
    {
      when: "has crashed and not come back",
      begin: "Inspector.targetCrashed",
      end: ["Network.requestWillBeSent", "Network.responseReceived"],
    },
  ])("is not reported while it $when, only if it hangs later", async ({ begin, end }) => {
    const page = watch();
    await page.tell(begin);
    page.hang();
    await page.pass(300);
    expect(page.reports).toHaveLength(0);
    for (const event of end) await page.tell(event);
    await page.pass(20);
    expect(page.reports).toHaveLength(1);
    page.close();
    await page.pass(300);
    expect(page.reports.map(({ aborted }) => aborted)).toEqual([true]);
  });
});
