/** Loads the agent server and hands it what it needs of the application. Tracing is set up before it runs. */
import { type AgentApplication, setUpAgentApplication } from "../../agent/application.ts";
import { yieldToEventLoop } from "../../base/yield-to-event-loop.ts";
import { openLocalCsvRegistry } from "../../shared/local-csv-registry.ts";
import { configureAiTelemetry, withAiTelemetryCallOptions } from "../ai-tracing/ai-tracing.ts";
import { desktopAiTelemetryOptions } from "../ai-tracing/desktop-options.ts";
import { runWithTraceparent } from "../ai-tracing/traceparent.ts";
import { captureDesktopEvent } from "../instrumentation/analytics.ts";
import type { LocalAgentServerModule } from "../services.ts";
import type { ShellState } from "../shell-state.ts";

export async function loadLocalAgentServerModule(
  { desktop, services }: ShellState,
  given: Pick<AgentApplication, "mainScripts" | "loadPluginHost">,
): Promise<LocalAgentServerModule> {
  const { app, secretStorage } = desktop;
  const { userData, resources } = app.folders;
  await services.aiTracing.load(); // a quit flushes it only when it has been loaded
  configureAiTelemetry(desktopAiTelemetryOptions());
  setUpAgentApplication({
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
    async startLocalAgentServer(config) {
      const connectionInfo = await server.startLocalAgentServer(config);
      warmUpNode(connectionInfo.baseUrl).catch(() => {}); // then the first message does it
      return connectionInfo;
    },
    getLocalAgentProviderModeState,
    setLocalAgentProviderMode,
    testLocalAgent: async () =>
      (await import("../../agent/opencode/self-test.ts")).testLocalAgent(),
  };
}

/**
 * Node loads its time zones and its HTTP client at their first use, in steps of 10 to 40 ms that would
 * fall on the user's first message. A preflight without an origin is refused quietly and needs no token.
 */
async function warmUpNode(serverUrl: string): Promise<void> {
  await yieldToEventLoop();
  new Date().toLocaleDateString("en-US", { timeZone: "UTC" });
  await yieldToEventLoop();
  await (await fetch(serverUrl, { method: "OPTIONS", signal: AbortSignal.timeout(5_000) })).text();
}
