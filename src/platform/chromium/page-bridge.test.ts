import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { Port, Sender } from "../desktop.ts";
import { createPortPair } from "../ports.ts";
import { next, openTestWindows, runInPage } from "../testing/test-window.ts";
import type { ChromiumWindow } from "./app-window.ts";

let test: Awaited<ReturnType<typeof openTestWindows>>;
let window: ChromiumWindow;
beforeAll(async () => {
  test = await openTestWindows();
  window = test.open({ pageArguments: ["--one=1"] });
});
afterAll(() => test.close());

/** Resolves to what the page sends next on a channel. */
const sent = (channel: string) =>
  new Promise<unknown[]>((resolve) => {
    const stop = test.channels.listen(channel, (_sender, ...values) => {
      stop();
      resolve(values);
    });
  });

describe("the page API", () => {
  it("is there before the page's first script, also after a reload and a crash", async () => {
    test.answer("/first", "<script>desktop.send('first', desktop.pageArguments)</script>");
    const first = sent("first");
    await window.page.load(`${test.site}/first`);
    expect(await first).toEqual([["--one=1"]]);

    const reloaded = sent("first");
    // The page is left before it can answer.
    await runInPage(window, "location.reload()").catch(() => {});
    await reloaded;

    const gone = next(window.page, "processGone");
    // The page hangs and cannot load another document, so its process must be killed.
    await runInPage(window, "onbeforeunload = () => {}; setTimeout(() => { for (;;); })");
    void window.page.load(test.site).catch(() => {});
    window.page.endProcess();
    expect(await gone).toMatchObject({ reason: "killed" });
    const again = sent("first");
    await window.page.load(`${test.site}/first`);
    await again;
  });

  it("is not available in frames within the page", async () => {
    const report = `<script>top.postMessage([location.href, typeof desktop], "*")</script>`;
    test.answer("/inner", report);
    test.answer(
      "/outer",
      `<script>seen = new Promise((done) => {
         const found = []; onmessage = ({ data }) => { if (found.push(data.join(" ")) === 3) done(found.sort()) };
       })</script>
       <iframe src="/inner"></iframe><iframe src="${test.otherSite}/inner"></iframe>
       <iframe srcdoc='${report}'></iframe><iframe></iframe>`,
    );
    await window.page.load(`${test.site}/outer`);
    expect(await runInPage(window, "return seen")).toEqual([
      "about:srcdoc undefined",
      `${test.otherSite}/inner undefined`,
      `${test.site}/inner undefined`,
    ]);
    expect(await runInPage(window, "return typeof frames[3].desktop")).toBe("undefined");
  });
});

describe("the bridge of a page", () => {
  beforeAll(() => window.page.load(`${test.site}/`));

  it("passes values to the main process and back unchanged", async () => {
    const received: unknown[][] = [];
    const stop = test.channels.handle("echo", (_sender, ...values) => {
      received.push(values);
      return values;
    });
    await runInPage(
      window,
      `const large = new Uint8Array(100_000).fill(7);
       const values = [{ rows: [{ id: 1, none: null }], absent: undefined }, undefined, large, new Uint8Array([1]).buffer];
       await desktop.invoke("echo", ...await desktop.invoke("echo", ...values))`,
    );
    stop();
    expect(received[0]).toStrictEqual([
      { rows: [{ id: 1, none: null }], absent: undefined },
      undefined,
      new Uint8Array(100_000).fill(7),
      new Uint8Array([1]).buffer,
    ]);
    expect(received[1]).toStrictEqual(received[0]);
  });

  it("fails a call with the message of the main process", async () => {
    const stop = test.channels.handle("fail", () => {
      throw new Error("No such folder");
    });
    const attempt = (channel: string) =>
      runInPage(window, `return desktop.invoke("${channel}").catch(String)`);
    expect(await attempt("fail")).toBe("Error: No such folder");
    stop();
    expect(await attempt("fail")).toContain('Nothing answers on the channel "fail"');
  });

  it("names the calling page, also after the page changed its address", async () => {
    const senders: Sender[] = [];
    const stop = test.channels.listen("who", (sender) => senders.push(sender));
    await runInPage(
      window,
      `desktop.send("who"); history.pushState(null, "", "/elsewhere#part"); desktop.send("who")`,
    );
    stop();
    expect(senders.map(({ frame }) => frame)).toEqual([
      { url: `${test.site}/`, isTop: true },
      { url: `${test.site}/elsewhere#part`, isTop: true },
    ]);
    expect(senders[0]?.page.id).toBe(window.page.id);
  });

  it.each(["", "default-src 'self' 'unsafe-inline'"])(
    "delivers values to the page in order, large ones too, with the content policy '%s'",
    async (policy) => {
      test.answer("/pushes", (_request, response) => {
        if (policy) response.setHeader("content-security-policy", policy);
        response.end(`<script>
          got = []; enough = Promise.withResolvers();
          desktop.on("push", (value) => { if (got.push(value.length + " " + value.at(-1)) === 4) enough.resolve() });
        </script>`);
      });
      await window.page.load(`${test.site}/pushes`);
      const large = new Uint8Array(1_000_000);
      for (const value of ["a", large, "abc", new Uint8Array(20)]) window.page.send("push", value);
      large.fill(1); // too late to change what was sent
      const got = await runInPage(window, "await enough.promise; return got");
      expect(got).toEqual(["1 a", "1000000 0", "3 c", "20 0"]);
    },
  );

  it("returns the path of a picked file, and none for a file that the page created", async () => {
    const path = join(mkdtempSync(join(tmpdir(), "kelto-file-")), "picked.csv");
    writeFileSync(path, "a,b");
    test.answer("/file", "<input type=file id=picker>");
    await window.page.load(`${test.site}/file`);
    const devTools = await window.page.devTools;
    const { result } = await devTools.send("Runtime.evaluate", { expression: "picker" });
    await devTools.send("DOM.setFileInputFiles", {
      files: [path],
      ...(result.objectId && { objectId: result.objectId }),
    });
    const paths = await runInPage(
      window,
      `return Promise.all([picker.files[0], new File(["x"], "made up")].map(desktop.pathOfFile))`,
    );
    expect(paths).toEqual([path, ""]);
  });
});

describe("a port to the page", () => {
  const closed = (port: Port) => new Promise<void>((resolve) => port.on("close", resolve));
  /** Gives the page one end of a port, which sends back what it gets. Returns the other end. */
  const givePort = async () => {
    await window.page.load(`${test.site}/`);
    await runInPage(
      window,
      `desktop.takePorts("port");
       taken = new Promise((resolve) => addEventListener("message", ({ data, ports: [port] }) => {
         port.onmessage = ({ data }) => port.postMessage(data);
         port.addEventListener("close", () => desktop.send("port closed"));
         resolve({ data, port });
       }))`,
    );
    const [own, given] = createPortPair();
    window.page.sendPort("port", { requestId: "7" }, given);
    expect(await runInPage(window, "return (await taken).data")).toEqual({ requestId: "7" });
    return own;
  };

  it("carries texts and bytes in order, and tells the page when it closes", async () => {
    const port = await givePort();
    const messages: unknown[] = [
      "a",
      new Uint8Array(50_000).fill(1),
      "b",
      new Uint8Array([2]),
      "c",
    ];
    const echoed = new Promise<unknown[]>((resolve) => {
      const got: unknown[] = [];
      port.on("message", (message) => {
        if (got.push(message) === messages.length) resolve(got);
      });
    });
    port.start();
    for (const message of messages) port.postMessage(message);
    expect(await echoed).toEqual(messages);

    const pageHears = sent("port closed");
    port.close();
    await pageHears;
  });

  it.each([
    { way: "the page closes it", end: () => runInPage(window, "(await taken).port.close()") },
    {
      way: "the page posts a message that is too large",
      end: () => runInPage(window, "(await taken).port.postMessage(new Uint8Array(2 ** 26 + 1))"),
    },
    { way: "the page loads another document", end: () => window.page.load(`${test.site}/next`) },
    {
      way: "the page's process dies",
      end: async () => (await window.page.devTools).tell("Page.crash"),
    },
  ])("closes when $way", async ({ end }) => {
    const port = await givePort();
    port.start();
    const hears = closed(port);
    // No new document, so the port stays open.
    await runInPage(window, `history.pushState(null, "", "/within")`);
    const answer = new Promise((resolve) => port.on("message", resolve));
    port.postMessage("still there");
    expect(await answer).toBe("still there");
    await end();
    await hears;
  });

  it("cannot be sent to a closed page", async () => {
    const other = test.open();
    await other.page.load(`${test.site}/`);
    const gone = next(other.page, "closed");
    (await other.page.devTools).tell("Page.close");
    await gone;
    expect(other.page.isClosed).toBe(true);
    expect(() => other.page.sendPort("port", null, createPortPair()[0])).toThrow(
      "The page is gone",
    );
  });
});
