import { beforeEach, describe, expect, it, vi } from "vitest";
import type { LocalAgentServerModule } from "../services.ts";
import { createLocalAgentServerManager } from "./manager.ts";

/** A fake agent server that records its calls. Its first `failures` starts fail. */
function scriptAgentServer(failures = 0) {
  const calls: string[] = [];
  const module: Partial<LocalAgentServerModule> = {
    async startLocalAgentServer({ authToken }) {
      calls.push(`start ${authToken}`);
      await Promise.resolve();
      if (failures-- > 0) throw new Error("No port is free");
      return { baseUrl: `http://127.0.0.1:${calls.length}`, authToken };
    },
    async stopLocalAgentServer() {
      calls.push("stop");
    },
    getActiveLocalAgentStreamCount: () => 2,
    async flushActiveLocalAgentStreams(options) {
      calls.push(`flush ${options?.timeoutMs}`);
    },
    async testLocalAgent() {
      calls.push("test");
    },
  };
  const manager = createLocalAgentServerManager({
    getAuthToken: () => "token",
    async loadModule() {
      calls.push("load");
      return module as LocalAgentServerModule;
    },
  });
  return { manager, calls };
}

describe("the manager of the local agent server", () => {
  const log = vi.spyOn(console, "error");
  beforeEach(() => log.mockReset());

  it("gives concurrent callers the same server, and a new one after a stop", async () => {
    const { manager, calls } = scriptAgentServer();
    const [first, second] = await Promise.all([manager.ensureStarted(), manager.ensureStarted()]);
    expect(first).toBe(second);
    void manager.ensureStarted();
    await manager.stop();
    expect(calls).toEqual(["load", "start token", "stop"]);
    expect(await manager.ensureStarted()).not.toEqual(first);
  });

  it("tries again after a failed start, and logs each failure once", async () => {
    const { manager } = scriptAgentServer(2);
    const attempts = [manager.ensureStarted(), manager.ensureStarted()];
    for (const attempt of attempts) await expect(attempt).rejects.toThrow("No port is free");
    expect(log).toHaveBeenCalledTimes(1);
    await expect(manager.ensureStarted()).rejects.toThrow("No port is free");
    expect(log).toHaveBeenCalledTimes(2);
    expect(await manager.ensureStarted()).toMatchObject({ authToken: "token" });
  });

  it("waits for a start under way before it stops the server, even if the start fails", async () => {
    const { manager, calls } = scriptAgentServer(1);
    const started = manager.ensureStarted().catch(() => {});
    await manager.stop();
    await started;
    expect(calls).toEqual(["load", "start token", "stop"]);
  });

  it("loads the server before stopping it, but not to count or save turns", async () => {
    const { manager, calls } = scriptAgentServer();
    await manager.flushStreamingTurns(3000);
    expect([manager.countStreamingTurns(), calls]).toEqual([0, []]);
    await manager.stop();
    expect(calls).toEqual(["load", "stop"]);
    await manager.flushStreamingTurns(3000);
    expect(manager.countStreamingTurns()).toBe(2);
  });
});
