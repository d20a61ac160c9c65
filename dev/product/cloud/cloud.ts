/**
 * The part of the stand-in that gives work to desktops. Its database and sync server need 20
 * seconds to start and 1 GB of memory, so they start only at the first request of a signed-in page.
 * They end with this process, however it ends.
 */
import { errorMessage } from "../../../src/base/error-cause.ts";
import { sendJson } from "../../vendors/http.ts";
import type { Route } from "../route.ts";
import { callerOf, type Sessions } from "../sessions.ts";
import type { SaveAgent } from "./agents.ts";
import type { CloudState } from "./records.ts";
import type { RunningCloud } from "./running-cloud.ts";

export interface Cloud {
  readonly route: Route;
  /** Starts the database and the sync server, unless they are started already. */
  readonly start: (origin: string) => Promise<RunningCloud>;
  /**
   * Saves what agents report over the agent RPC. Ignores agents that are not in the cloud's
   * database.
   */
  readonly saveAgent: SaveAgent;
}

export function createCloud(sessions: Sessions, uploads: ReadonlyMap<string, Buffer>): Cloud {
  let starting: Promise<RunningCloud> | undefined;
  let running: RunningCloud | undefined;
  let state: CloudState = { status: "starting" };

  const start = (origin: string) =>
    (starting ??= import("./running-cloud.ts")
      .then(({ startCloud }) => startCloud(origin, uploads))
      .then(
        (started) => {
          state = { status: "ready", syncUrl: started.syncUrl };
          return (running = started);
        },
        (error: unknown) => {
          state = { status: "failed", reason: errorMessage(error) };
          throw error;
        },
      ));

  const route: Route = async (request, response) => {
    if (!/^\/api\/(cloud|trpc|zero)\b/.test(request.url ?? "")) return false;
    // Other computers can reach the sync server, which forwards any token to this route. So the
    // token must be checked here.
    const caller = callerOf(sessions, request);
    if (caller === undefined) return sendJson(response, { error: "Not signed in" }, 401);
    if (request.url === "/api/cloud") {
      // If the start fails, `state` contains the reason.
      start(`http://localhost:${request.socket.localPort}`).catch(() => {});
      return sendJson(response, state);
    }
    return running?.answer(caller, request, response) ?? sendJson(response, state, 503);
  };

  return { route, start, saveAgent: async (change) => running?.agents.save(change) };
}
