/** The bundled application with a real browser, from end to end. */
import { existsSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { openDesktopHouse } from "../../dev/testing/desktop-house.ts";
import type { DesktopApi } from "../window-bridge/desktop-api.ts";

declare const halvex: { desktop: DesktopApi };

let house: Awaited<ReturnType<typeof openDesktopHouse>>;
beforeAll(async () => {
  house = await openDesktopHouse();
});
afterEach(async () => {
  for (const pid of house.processes()) process.kill(Number(pid), "SIGKILL");
  await expect.poll(house.processes, POLL).toEqual([]);
});
afterAll(() => house.close());

const POLL = { timeout: 30_000, interval: 20 }; // a busy machine starts a browser slowly
const scheme = () => `halvex-dev-${house.userData.split("Kelto Dev ")[1]}`;

describe.runIf(process.platform === "linux")("the application", { timeout: 60_000 }, () => {
  it("starts on the page and with the size that it was left with, and ends whole", async () => {
    const { page } = house;
    const first = house.launch();
    const info = await page.run(() => halvex.desktop.getInfo());
    expect(info).toMatchObject({ platform: process.platform, desktopProtocol: scheme() });
    const sizeOf = () => [outerWidth, outerHeight];
    const size = await page.run(sizeOf);
    await page.run(() => {
      window.resizeTo(1200, 850);
      setTimeout(() => location.assign("/reports"), 500);
    });
    await expect.poll(() => page.run(() => location.pathname), POLL).toBe("/reports");
    const newSize = await page.run(sizeOf);
    expect(newSize).not.toEqual(size);
    first.closeWindow();
    expect(await first.exited).toBe(0);
    await expect.poll(house.processes, { timeout: 1_000 }).toEqual([]);

    house.launch();
    expect(await page.run(() => location.pathname)).toBe("/reports");
    expect(await page.run(sizeOf)).toEqual(newSize);
  });

  it("signs a person in through their own browser", async () => {
    const { page } = house;
    house.launch();
    await expect
      .poll(() => page.run(() => document.querySelector("#sign-in") !== null), POLL)
      .toBe(true);
    await page.run(() => document.querySelector<HTMLElement>("#sign-in")!.click());
    await expect.poll(house.opened, POLL).toHaveLength(1);
    const signInPage = await (await fetch(house.opened()[0]!)).text();
    const link = /href="(halvex[^"]*)"/.exec(signInPage)![1]!.replaceAll("&amp;", "&");

    expect(await house.launch([link]).exited).toBe(0);
    await expect
      .poll(() => page.run(() => document.querySelector("#person")?.textContent), POLL)
      .toContain("Signed in as Ada");

    await house.launch([`${scheme()}://auth-callback?version=1&ticket=s3cret`]).exited;
    await expect.poll(house.navigationLog, POLL).toMatch(/did-navigate.*desktop_recovery/);
    await house.launch([`${scheme()}://chat/a-1?token=s3cret`]).exited;
    await expect.poll(() => page.run(() => location.pathname), POLL).toBe("/chat/a-1");
    const ticket = new URL(link).searchParams.get("ticket")!;
    expect(house.log() + house.navigationLog()).not.toMatch(new RegExp(`${ticket}|s3cret`));
  });

  it("lets pages use what the desktop allows, and nothing else", async () => {
    const other = createServer((request, response) => {
      response.writeHead(200, { "access-control-allow-origin": "*" });
      response.end(request.url === "/script.js" ? "window.isForeign = true" : "hello");
    }).listen(0, "127.0.0.1");
    const { page } = house;
    house.launch();
    await page.run(() => {});
    const { port } = other.address() as AddressInfo;
    const tried = await page.run(async (origin) => {
      const load = (src: string) =>
        new Promise((resolve) => {
          const script = Object.assign(document.createElement("script"), { src });
          script.onload = () => resolve("loaded");
          script.onerror = () => resolve("blocked");
          document.head.append(script);
        });
      return {
        answer: await (await fetch(origin)).text(),
        foreign: await load(`${origin}/script.js`),
        own: await load("/page.js"),
        camera: await navigator.mediaDevices.getUserMedia({ video: true }).catch(String),
        opened: window.open("https://elsewhere.test/a"),
      };
    }, `http://127.0.0.1:${port}`);
    expect(tried).toMatchObject({
      answer: "hello",
      foreign: "blocked",
      own: "loaded",
      opened: null,
    });
    expect(house.log()).toContain("[security] denied permission request");
    other.close();
  });

  it("opens outside what is no page of the product, once, and never a second window", async () => {
    const { page } = house;
    house.launch();
    const before = house.opened().length;
    const shown = await page.run(async () => {
      const follow = async (href: string, target: string) => {
        const link = Object.assign(document.createElement("a"), { href, target });
        document.body.append(link);
        link.click();
        await new Promise((resolve) => setTimeout(resolve, 300));
      };
      await follow("https://elsewhere.test/blank", "_blank");
      await follow("https://elsewhere.test/same", "");
      await follow("mailto:hello@kelto.example", "");
      await follow("zoommtg://kelto.example/join", "");
      await follow("file:///etc/passwd", "");
      location.href = "https://elsewhere.test/script";
      await new Promise((resolve) => setTimeout(resolve, 300));
      return location.pathname;
    });
    expect(shown).toBe("/");
    expect(house.opened().slice(before).toSorted()).toEqual([
      "https://elsewhere.test/blank",
      "https://elsewhere.test/same",
      "https://elsewhere.test/script",
      "mailto:hello@kelto.example",
    ]);
    expect(house.log()).toContain("[security] blocked main-frame navigation");
  });

  it("starts with defaults when all its files are damaged", async () => {
    const files = ["window-state.json", "analytics.json", "dev-hot-restart-marker.json"];
    for (const name of files)
      writeFileSync(join(house.userData, name), '{"bounds":[],"distinctId":');
    house.launch();
    expect(await house.page.run(() => location.pathname)).toBe("/");
  });

  it("ends with the reason in its log when it cannot start", async () => {
    expect(await house.launch([], { KELTO_BROWSER: "/nowhere" }).exited).toBe(1);
    expect(house.log()).toContain("[desktop-bootstrap] Main process failed during startup");
  });

  it("tells a developer's tool which signal has ended it", async () => {
    const { application, exited } = house.launch();
    await house.page.run(() => {});
    application.kill("SIGINT");
    expect(await exited).toBe(130);
    expect(existsSync(join(house.userData, "dev-hot-restart-marker.json"))).toBe(true);
  });
});
