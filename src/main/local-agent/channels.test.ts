import { expect, it } from "vitest";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import type { LocalAgentServerModule } from "../services.ts";
import { createTestShell } from "../testing/scripted-shell.ts";
import { registerLocalAgentChannels } from "./channels.ts";
import { createLocalAgentServerManager } from "./manager.ts";

it("answers about the provider mode, and runs the self-test, even when the server cannot start", async () => {
  const mode = { mode: "byok", source: "stored", storedMode: "byok" } as const;
  const module: Partial<LocalAgentServerModule> = {
    startLocalAgentServer: () => Promise.reject(new Error("No port is free")),
    getLocalAgentProviderModeState: () => mode,
    testLocalAgent: () => Promise.reject(new Error("No OpenCode")),
  };
  const manager = createLocalAgentServerManager({
    getAuthToken: () => "token",
    loadModule: async () => module as LocalAgentServerModule,
  });
  using desktop = createScriptedDesktop();
  registerLocalAgentChannels(
    createTestShell(desktop, { loaders: { agentServer: async () => manager } }),
  );
  const { bridge } = await desktop.openPage("https://app.example/");

  await expect(bridge.invoke("desktop:local-agent-connection-info")).rejects.toThrow(
    "No port is free",
  );
  expect(await bridge.invoke("desktop:local-agent-provider-mode-get")).toEqual(mode);
  expect(await bridge.invoke("desktop:test-local-agent")).toEqual({
    success: false,
    error: "No OpenCode",
  });
});
