/** Loads the agent server and hands it what it needs of the application. Tracing is set up before it runs. */
import { type AgentHost, setUpAgentHost } from "../../agent/host.ts";
import { openLocalCsvRegistry } from "../../shared/local-csv-registry.ts";
import { configureAiTelemetry, withAiTelemetryCallOptions } from "../ai-tracing/ai-tracing.ts";
import { desktopAiTelemetryOptions } from "../ai-tracing/desktop-options.ts";
import { runWithTraceparent } from "../ai-tracing/traceparent.ts";
import { captureDesktopEvent } from "../instrumentation/analytics.ts";
import type { LocalAgentServerModule } from "../services.ts";
import type { ShellState } from "../shell-state.ts";

export async function loadLocalAgentServerModule(
  { desktop, services }: ShellState,
  given: Pick<AgentHost, "mainScripts" | "loadPluginHost">,
): Promise<LocalAgentServerModule> {
  const { app, secretStorage } = desktop;
  const { userData, resources } = app.folders;
  await services.aiTracing.load(); // a quit flushes it only when it has been loaded
  configureAiTelemetry(desktopAiTelemetryOptions());
  setUpAgentHost({
    ...given,
    isPackaged: app.isPackaged,
    scriptRuntime: app.scriptRuntime,
    userData,
    resources,
    withAiTelemetryCallOptions,
    runWithTraceparent,
    captureDesktopEvent,
    localCsv: openLocalCsvRegistry({ userDataFolder: userData, secretStorage }),
  });
  const [server, { getLocalAgentProviderModeState, setLocalAgentProviderMode }] = await Promise.all(
    [
      import("../../agent/server/agent-server.ts"),
      import("../../agent/providers/provider-mode.ts"),
    ],
  );
  return {
    ...server,
    getLocalAgentProviderModeState,
    setLocalAgentProviderMode,
    testLocalAgent: async () =>
      (await import("../../agent/opencode/self-test.ts")).testLocalAgent(),
  };
}
