/** Loads the larger parts of the application, each when it is first needed. */
import { existsSync } from "node:fs";
import type { Desktop } from "../platform/desktop.ts";
import type { InstallMarker } from "./services.ts";
import type { ServiceLoaders } from "./shell-state.ts";
import { installMarkerFile } from "./updates/install-marker-file.ts";

const NO_INSTALL_MARKER: InstallMarker = {
  decideLaunch: () => ({ action: "continue" }),
  consume: async () => {},
};

export function createServiceLoaders(desktop: Desktop, mainScripts: string): ServiceLoaders {
  return {
    installMarker: async () => {
      if (!existsSync(installMarkerFile(desktop.app.folders.userData))) return NO_INSTALL_MARKER;
      const { createInstallMarker } = await import("./updates/install-marker.ts");
      return createInstallMarker(desktop.app);
    },
    aiTracing: async () => {
      const tracing = await import("./ai-tracing/ai-tracing.ts");
      return { flush: tracing.forceFlushAiTelemetry, shutDown: tracing.shutdownAiTelemetry };
    },
    builtInPlugin: async () => {
      const { installBuiltInCsvPluginInFirstRoot } =
        await import("../dcp-host/plugins/install-csv-plugin.ts");
      return { install: installBuiltInCsvPluginInFirstRoot };
    },
    agentServer: async (shell) => {
      const { createLocalAgentServerManager } = await import("./local-agent/manager.ts");
      return createLocalAgentServerManager({
        getAuthToken: () => shell.settings.localAgentToken,
        loadModule: async () => {
          const { loadLocalAgentServerModule } = await import("./local-agent/load-server.ts");
          return loadLocalAgentServerModule(shell, {
            mainScripts,
            loadPluginHost: async () =>
              (await import("./plugins/agent-plugin-host.ts")).agentPluginHost,
          });
        },
      });
    },
    warehouseHost: async () => {
      const { createWarehouseHost } = await import("./warehouse/host-service.ts");
      return createWarehouseHost(desktop, mainScripts);
    },
    sandboxHost: async () => {
      const host = await import("../dcp-host/sandbox-host.ts");
      return { start: host.startDcpSandboxChild, dispose: host.disposeDcpSandboxHost };
    },
    updater: async (shell) => {
      const { createDesktopUpdater } = await import("./updates/updater-service.ts");
      return createDesktopUpdater(shell);
    },
    rpcServer: async (shell) => {
      const [server, { createRpcServices }] = await Promise.all([
        import("./rpc-port/server.ts"),
        import("./rpc-services.ts"),
      ]);
      return {
        start: () =>
          server.startDesktopRpcServer({
            pageChannels: desktop.pageChannels,
            createPortPair: () => desktop.createPortPair(),
            getAllowedWebContentsId: () => shell.mainWindow?.page.id,
            services: createRpcServices(shell),
          }),
        dispose: server.disposeDesktopRpcServer,
      };
    },
  };
}
