/** The agent RPC of the stand-in. Its operations take a while to load, so the first call does that. */
import type { SaveAgent } from "./cloud/agents.ts";
import type { Route } from "./route.ts";

export function agentRpcRoute(saveInCloud?: SaveAgent): Route {
  let loading: Promise<Route> | undefined;
  return async (request, response) => {
    if (request.url !== "/api/agent/rpc") return false;
    loading ??= loadAgentRpcRoute(saveInCloud);
    return (await loading)(request, response);
  };
}

/** For tests: on a busy machine, a first call that had to load them would outlast its caller's time limit. */
export async function loadAgentRpcRoute(saveInCloud?: SaveAgent): Promise<Route> {
  const [{ makeAgentRpcRoute }, { agentRpcAnswers }] = await Promise.all([
    import("../../src/agent-rpc/testing/agent-rpc-service.ts"),
    import("./agent-rpc-answers.ts"),
  ]);
  return (await makeAgentRpcRoute(agentRpcAnswers(saveInCloud))).route;
}
