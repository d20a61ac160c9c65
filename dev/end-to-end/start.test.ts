import { dirname } from "node:path";
import { describe, expect, it } from "vitest";
import { buildForTests, processesThatUse, startDesktop } from "../testing/running-desktop.ts";
import { startTestProduct } from "../testing/test-product.ts";

const { page, env, devEntryPort } = await startTestProduct();
const script = await buildForTests({ devEntryPort });

describe("the application", () => {
  it("opens a window whose page can call the main process, and ends completely", async () => {
    await using desktop = startDesktop({ script, env });
    expect(await page.run((halvex) => halvex.getInfo())).toMatchObject({
      platform: process.platform,
      arch: process.arch,
      version: "0.1.0",
    });
    const shown = () => document.querySelector("#info-version")?.textContent;
    await expect.poll(() => page.run(shown)).toBe("0.1.0");
    // This is the answer of a helper process.
    await expect.poll(desktop.log).toContain("[warehouse-host] pong: startup");

    desktop.process.kill("SIGTERM");
    await desktop.exited;
    await expect.poll(() => processesThatUse(desktop.home, dirname(script))).toEqual([]);
  });

  it("has a new helper process after a restart, and no process after it is killed", async () => {
    await using desktop = startDesktop({ script, env });
    const all = () => processesThatUse(desktop.home);
    const helpers = () => all().filter(({ words: [title] }) => title === "Kelto Warehouse Driver");
    await expect.poll(() => helpers().length).toBe(1);
    const before = helpers()[0]!.pid;
    await page.leave((halvex) => halvex.restartApp());
    await desktop.exited;
    await expect.poll(() => helpers().map(({ pid }) => pid === before)).toEqual([false]);
    const main = helpers()[0]!.parent;
    // Polls, because a process that the application is just starting has the application's own
    // command line for a moment.
    const mains = () => all().filter(({ words }) => words.includes(script));
    await expect.poll(mains).toMatchObject([{ pid: main }]);
    process.kill(main, "SIGKILL");
    await expect.poll(all).toEqual([]);
  });
});
