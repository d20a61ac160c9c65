/** Loads and starts the local agent server when it is first needed, and stops it. */
import type { LocalAgentConnectionInfo } from "../../contract/desktop-contract/local-agent.ts";
import type { AgentServer, LocalAgentServerModule } from "../services.ts";

type ConnectionInfo = typeof LocalAgentConnectionInfo.Type;

export interface LocalAgentServerManager extends AgentServer {
  /** All callers share one start. After a failure, which is logged, the next caller tries again. */
  ensureStarted(): Promise<ConnectionInfo>;
  /** Waits for a start that is under way. Also loads the server's module if necessary. */
  stop(): Promise<void>;
  /** Returns undefined until the server has been loaded. */
  getServer(): LocalAgentServerModule | undefined;
}

export function createLocalAgentServerManager(options: {
  readonly getAuthToken: () => string;
  /** Can be called several times, even after it has succeeded. */
  readonly loadModule: () => Promise<LocalAgentServerModule>;
}): LocalAgentServerManager {
  const { getAuthToken, loadModule } = options;
  let server: LocalAgentServerModule | undefined;
  let starting: Promise<ConnectionInfo> | undefined;

  const load = async () => (server = await loadModule());
  const loadServer = async () => server ?? (await load());
  const start = async () => {
    try {
      const loaded = await load();
      return await loaded.startLocalAgentServer({ authToken: getAuthToken() });
    } catch (error) {
      starting = undefined;
      console.error("[LocalAgentServer] Failed to start:", error);
      throw error;
    }
  };
  return {
    ensureStarted: () => (starting ??= start()),
    async stop() {
      await starting?.catch(() => {});
      try {
        await (await loadServer()).stopLocalAgentServer();
      } finally {
        starting = undefined;
      }
    },
    getServer: () => server,
    loadServer,
    countStreamingTurns: () => server?.getActiveLocalAgentStreamCount() ?? 0,
    flushStreamingTurns: async (timeoutMs) => server?.flushActiveLocalAgentStreams({ timeoutMs }),
    testRuntime: async () => (await loadServer()).testLocalAgent(),
  };
}
