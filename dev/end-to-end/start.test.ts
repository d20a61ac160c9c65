import { dirname } from "node:path";
import { describe, expect, it } from "vitest";
import { buildForTests, processesThatUse, startDesktop } from "../testing/running-desktop.ts";
import { startTestProduct } from "../testing/test-product.ts";

const { page, env, devEntryPort } = await startTestProduct();
const script = await buildForTests({ devEntryPort });

describe("the application", () => {
  it("opens a window whose page asks the main process, and leaves no process behind", async () => {
    await using desktop = startDesktop({ script, env });
    expect(await page.run((halvex) => halvex.getInfo())).toMatchObject({
      platform: process.platform,
      arch: process.arch,
      version: "0.1.0",
    });
    const shown = () => document.querySelector("#info-version")?.textContent;
    await expect.poll(() => page.run(shown)).toBe("0.1.0");
    await expect.poll(desktop.log).toContain("[warehouse-host] pong: startup"); // from a helper process

    desktop.process.kill("SIGTERM");
    await desktop.exited;
    await expect.poll(() => processesThatUse(desktop.home, dirname(script))).toEqual([]);
  });

  it("has its helper process anew after a restart, and leaves none when it is killed", async () => {
    await using desktop = startDesktop({ script, env });
    const all = () => processesThatUse(desktop.home);
    const helpers = () => all().filter(({ words: [title] }) => title === "Kelto Warehouse Driver");
    await expect.poll(() => helpers().length).toBe(1);
    const before = helpers()[0]!.pid;
    void page.run((halvex) => void halvex.restartApp()); // the page may end before it answers
    await desktop.exited;
    await expect.poll(() => helpers().map(({ pid }) => pid === before)).toEqual([false]);
    const main = all().filter(({ words }) => words.includes(script));
    expect(main).toHaveLength(1);
    process.kill(main[0]!.pid, "SIGKILL");
    await expect.poll(all).toEqual([]);
  });
});
