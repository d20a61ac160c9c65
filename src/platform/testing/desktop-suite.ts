/**
 * Tests that every implementation of `Desktop` must pass. The application's own tests run on the
 * scripted desktop, and this suite shows how far that behaves like the real one.
 *
 * The tests in `chromium/` cover what only a browser can show: what pages, frames and other sites
 * must not do, the browser's shortcuts, responses and permissions. Locks, relaunches and dialogs
 * need processes or a user, and are tested in `chromium/` and `system/`. Only the scripted desktop
 * can let the keyring fail during a run, raise "urlOpened" and "activated" on any system, and offer
 * an update.
 */
import { existsSync } from "node:fs";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { AppWindow, Desktop, Page, Port, WindowOptions } from "../desktop.ts";
import type { PageBridge } from "../page-bridge.ts";
import { next } from "./test-window.ts";

export interface DesktopUnderTest {
  /** Has its name, is the single instance and is ready. */
  readonly desktop: Desktop;
  /** Every path below this address is a page. */
  readonly site: string;
  readonly windowOptions: WindowOptions;
  /**
   * Runs a function in the page, as the bridge script runs there. It may use only its arguments.
   */
  inPage<V extends readonly unknown[], R>(
    page: Page,
    act: (bridge: PageBridge, ...values: V) => R | Promise<R>,
    ...values: V
  ): Promise<R>;
  /** Goes to an address as a script of the page does. Does not wait for the result. */
  followLink(page: Page, url: string): void;
  openNewWindow(page: Page, url: string): void;
  /** Closes the window as the user does. */
  closeWindow(window: AppWindow): void;
  /** Resolves to the exit code when the application ends. The test's process goes on. */
  readonly ended: Promise<number>;
  stop(): Promise<void>;
}

export function describeDesktop(name: string, start: () => Promise<DesktopUnderTest>): void {
  describe(`the ${name} desktop`, () => {
    let test: DesktopUnderTest;
    let desktop: Desktop;
    let window: AppWindow;
    let page: Page;
    beforeAll(async () => {
      test = await start();
      ({ desktop } = test);
      window = desktop.windows.open(test.windowOptions);
      ({ page } = window);
      await page.load(`${test.site}/first`);
    });
    afterAll(() => test.stop());

    it("knows its folders and its only window", () => {
      expect(existsSync(desktop.app.folders.userData)).toBe(true);
      expect(desktop.windows.all).toEqual([window]);
      expect([page.url, page.isClosed, window.isClosed]).toEqual([
        `${test.site}/first`,
        false,
        false,
      ]);
      expect(window.bounds).toMatchObject(test.windowOptions.bounds);
    });

    it("answers calls of the page with unchanged values, and knows the caller", async () => {
      const value = [
        { at: new Date(5), none: null, absent: undefined, bytes: new Uint8Array(40_000) },
        "ä",
        0.5,
      ];
      const stops = [
        desktop.pageChannels.handle("give", () => value),
        desktop.pageChannels.handle("take", (sender, taken) => {
          expect(taken).toStrictEqual(value);
          expect(sender).toEqual({ page, frame: { url: `${test.site}/first`, isTop: true } });
        }),
        desktop.pageChannels.handle("fail", async () => {
          throw new TypeError("no such thing");
        }),
      ];
      expect(() => desktop.pageChannels.handle("give", () => 1)).toThrow("has a handler already");
      await test.inPage(page, async (bridge) => bridge.invoke("take", await bridge.invoke("give")));
      const failure = (channel: string) =>
        test.inPage(
          page,
          (bridge, to) => bridge.invoke(to).catch((error: Error) => error.message),
          channel,
        );
      expect(await failure("fail")).toBe("no such thing");
      const unsendable = await test.inPage(page, (bridge) =>
        bridge.invoke("give", () => {}).catch((error: Error) => error.message),
      );
      expect(unsendable).toBe("A function cannot be sent");
      for (const stop of stops) stop();
      expect(await failure("give")).toBe('Nothing answers on the channel "give"');
    });

    it("carries messages in both directions and in order", async () => {
      const heard: unknown[] = [];
      const stop = desktop.pageChannels.listen("echo", (_sender, value) => heard.push(value));
      await test.inPage(page, (bridge) => {
        bridge.on("count", ({ values }) => bridge.send("echo", values[0]));
        bridge.send("nobody listens", 1);
      });
      for (let count = 0; count < 50; count++) page.send("count", count);
      await expect.poll(() => heard.length).toBe(50);
      expect(heard).toEqual([...Array(50).keys()]);
      stop();
      page.send("count", "unheard");
    });

    it("gives the page a port, which works both ways until one end closes", async () => {
      const givePort = () => {
        const [port, given] = desktop.createPortPair();
        page.sendPort("port", { id: 1 }, given);
        const heard: unknown[] = [];
        port.on("message", (value) => heard.push(value));
        const closed = new Promise<void>((resolve) => port.on("close", resolve));
        port.start();
        return { port, heard, closed };
      };
      await test.inPage(page, (bridge) => {
        bridge.on("port", ({ values, ports: [port] }) => {
          port?.addEventListener("message", ({ data }) => {
            if (data === "close") port.close();
            else port.postMessage([data, values[0]]);
          });
          port?.start();
        });
      });
      const first = givePort();
      first.port.postMessage(new Uint8Array([1, 2, 3]));
      first.port.postMessage("text");
      await expect
        .poll(() => first.heard)
        .toEqual([
          [new Uint8Array([1, 2, 3]), { id: 1 }],
          ["text", { id: 1 }],
        ]);
      first.port.postMessage("close");
      await first.closed;

      const second = givePort();
      await page.load(`${test.site}/second`);
      await second.closed; // the port closes with its document
    });

    it("loads only addresses that the application allows, and opens no new window", async () => {
      const events: string[] = [];
      const stops = [
        page.on("navigating", (event) => {
          events.push(`navigating ${event.url}`);
          if (event.url.endsWith("forbidden")) event.cancel();
        }),
        page.on("navigated", ({ url }) => events.push(`navigated ${url}`)),
        page.on("newWindow", ({ url }) => events.push(`newWindow ${url}`)),
      ];
      test.followLink(page, `${test.site}/forbidden`);
      await expect.poll(() => events).toEqual([`navigating ${test.site}/forbidden`]);
      test.openNewWindow(page, `${test.site}/new`);
      await expect.poll(() => events.length).toBe(2);
      const arrived = next(page, "navigated");
      test.followLink(page, `${test.site}/third`);
      await arrived;
      expect(events.slice(1)).toEqual([
        `newWindow ${test.site}/new`,
        `navigating ${test.site}/third`,
        `navigated ${test.site}/third`,
      ]);
      for (const stop of stops) stop();
      expect(desktop.windows.all).toEqual([window]);
    });

    it("encrypts secrets and decrypts them again", () => {
      const secret = "refresh-token ☂";
      const bytes = desktop.secretStorage.encrypt(secret);
      expect(Buffer.from(bytes).toString()).not.toContain("refresh");
      expect(desktop.secretStorage.decrypt(bytes)).toBe(secret);
      expect(() => desktop.secretStorage.decrypt(bytes.subarray(1))).toThrow(Error);
    });

    it("refuses to open files and other programs", async () => {
      for (const url of ["file:///etc/passwd", "ms-word:x", "xdg-open"]) {
        await expect(desktop.openExternally(url)).rejects.toThrow(/not opened outside|Invalid URL/);
      }
    });

    it("finds no update for an installation without a feed, which is no error", async () => {
      const updater = await desktop.loadUpdater();
      const events: string[] = [];
      updater.on("notAvailable", () => events.push("notAvailable"));
      updater.on("error", () => events.push("error"));
      await updater.check();
      expect(events).toEqual(["notAvailable"]);
    });

    it("reports that the last window is closed, and raises a quit's events in order", async () => {
      const events: string[] = [];
      const { app } = desktop;
      app.on("allWindowsClosed", () => events.push("allWindowsClosed"));
      app.on("quitRequested", () => events.push("quitRequested"));
      let port: Port | undefined;
      window.on("closed", () => {
        events.push(`closed ${desktop.windows.all.length}`);
        expect(() => page.sendPort("port", null, (port = desktop.createPortPair()[0]))).toThrow(
          "The page is gone",
        );
      });
      test.closeWindow(window);
      await expect.poll(() => events).toEqual(["closed 0", "allWindowsClosed"]);
      port?.close();
      await expect(page.load(test.site)).rejects.toThrow(Error);

      const last = desktop.windows.open(test.windowOptions);
      await last.page.load(test.site);
      last.on("closed", () => events.push("closed last"));
      app.on("quitting", (event) => {
        events.push("quitting");
        if (events.includes("held")) return;
        events.push("held");
        event.cancel();
        setTimeout(() => app.quit());
      });
      app.quit();
      expect(await test.ended).toBe(0);
      expect(events.slice(2)).toEqual([
        "quitRequested",
        "closed last",
        "quitting",
        "held",
        "quitRequested",
        "quitting",
      ]);
    });
  });
}
