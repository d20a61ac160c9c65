/** The stand-in's agent RPC. Its operations load slowly, so they load only at the first call. */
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

/**
 * For tests. Loads the operations in advance, because on a busy machine the first call would
 * otherwise exceed its time limit.
 */
export async function loadAgentRpcRoute(saveInCloud?: SaveAgent): Promise<Route> {
  const [{ makeAgentRpcRoute }, { agentRpcAnswers }] = await Promise.all([
    import("../../src/agent-rpc/testing/agent-rpc-service.ts"),
    import("./agent-rpc-answers.ts"),
  ]);
  return (await makeAgentRpcRoute(agentRpcAnswers(saveInCloud))).route;
}
