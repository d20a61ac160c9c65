/** Answers the page's requests to the agent server. The server is loaded on first use. */
import { TEST_LOCAL_AGENT_CHANNEL } from "../../contract/desktop-contract/channels.ts";
import {
  LocalAgentProviderApiKeyInputSchema,
  LocalAgentProviderIdSchema,
  LocalAgentProviderModeSetInputSchema,
  LocalAgentProviderOauthCompleteInputSchema,
  LocalAgentProviderOauthStartInputSchema,
  LocalAgentStopStreamInputSchema,
} from "../../contract/desktop-contract/local-agent.ts";
import { handleRequest, NoPayload } from "../channels/channel-handlers.ts";
import type { ShellState } from "../shell-state.ts";

export function registerLocalAgentChannels({ desktop, services }: ShellState): void {
  const { pageChannels: channels } = desktop;
  const loaded = async () => (await services.agentServer.load()).loadServer();
  const started = async () => {
    await (await services.agentServer.load()).ensureStarted();
    return await loaded();
  };
  const ok = () => ({ ok: true });

  handleRequest(channels, "localAgentGetConnectionInfo", NoPayload, async () =>
    (await started()).getLocalAgentConnectionInfoForRenderer(),
  );
  handleRequest(channels, "localAgentStopStream", LocalAgentStopStreamInputSchema, async (agent) =>
    (await started()).stopLocalAgentStream(agent),
  );
  handleRequest(channels, "localAgentGetResolvedModel", NoPayload, async () =>
    (await started()).getLocalAgentResolvedModel(),
  );

  handleRequest(channels, "localAgentGetProviderStatus", LocalAgentProviderIdSchema, async (id) =>
    (await started()).getLocalAgentProviderStatus(id),
  );
  handleRequest(
    channels,
    "localAgentGetProviderAuthMethods",
    LocalAgentProviderIdSchema,
    async (id) => (await started()).getLocalAgentProviderAuthMethods(id),
  );
  handleRequest(
    channels,
    "localAgentStartProviderOauth",
    LocalAgentProviderOauthStartInputSchema,
    async (input) => (await started()).startLocalAgentProviderOauth(input),
  );
  handleRequest(
    channels,
    "localAgentCompleteProviderOauth",
    LocalAgentProviderOauthCompleteInputSchema,
    async (input) => (await started()).completeLocalAgentProviderOauth(input).then(ok),
  );
  handleRequest(
    channels,
    "localAgentSetProviderApiKey",
    LocalAgentProviderApiKeyInputSchema,
    async (input) => (await started()).setLocalAgentProviderApiKey(input).then(ok),
  );
  handleRequest(channels, "localAgentRemoveProviderAuth", LocalAgentProviderIdSchema, async (id) =>
    (await started()).removeLocalAgentProviderAuth(id).then(ok),
  );

  handleRequest(channels, "localAgentGetProviderMode", NoPayload, async () =>
    (await loaded()).getLocalAgentProviderModeState(),
  );
  handleRequest(
    channels,
    "localAgentSetProviderMode",
    LocalAgentProviderModeSetInputSchema,
    async (input) => (await loaded()).setLocalAgentProviderMode(input),
  );

  channels.handle(TEST_LOCAL_AGENT_CHANNEL, async () => {
    try {
      await (await services.agentServer.load()).testRuntime();
      return { success: true };
    } catch (error) {
      console.error("[LocalAgent] IPC handler error:", error);
      return { success: false, error: error instanceof Error ? error.message : "Unknown error" };
    }
  });
}
