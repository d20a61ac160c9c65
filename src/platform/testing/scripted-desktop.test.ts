import { describe, expect, it } from "vitest";
import { createScriptedDesktop } from "./scripted-desktop.ts";

describe("the scripted desktop", () => {
  it("records the exit code and the relaunch, while the process goes on", async () => {
    using desktop = createScriptedDesktop();
    const { app } = desktop;
    app.relaunchAfterExit([]);
    expect(() => app.exit(0)).toThrow("ended with code 0");
    expect([app.exitCode, app.relaunchArguments]).toEqual([0, []]);
  });

  it("runs a function in place of a helper process", async () => {
    using desktop = createScriptedDesktop({
      helpers: {
        Echo: ({ parent, exit, stderr }) => {
          parent.on("message", ({ data, ports }) => {
            stderr.write("heard\n");
            ports[0]?.postMessage(data);
            exit(3);
          });
        },
      },
    });
    const helper = desktop.startHelper({ script: "none.js", serviceName: "Echo", env: {} });
    const [port, given] = desktop.createPortPair();
    const heard: unknown[] = [];
    port.on("message", (value) => heard.push(value));
    port.start();
    const code = new Promise((resolve) => helper.on("exit", resolve));
    helper.postMessage({ id: 1 }, [given]);
    expect(await code).toBe(3);
    await expect.poll(() => heard).toEqual([{ id: 1 }]);
  });

  it("redirects or fails at the addresses that a test names", async () => {
    using desktop = createScriptedDesktop();
    desktop.addresses.set("https://a.test/", { redirectTo: "https://b.test/" });
    desktop.addresses.set("https://c.test/", { code: -102, description: "ERR_CONNECTION_REFUSED" });
    const page = await desktop.openPage("https://a.test/");
    expect(page.url).toBe("https://b.test/");
    await expect(page.load("https://c.test/")).rejects.toThrow("ERR_CONNECTION_REFUSED");
    page.on("redirecting", (event) => event.cancel());
    expect(await page.navigate("https://a.test/")).toBe(true);
    expect(page.url).toBe("https://b.test/");
  });
});
