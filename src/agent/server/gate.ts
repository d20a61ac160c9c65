/**
 * Checks the origin and the token of each request before its route, so that an unauthorised caller
 * cannot even learn which paths exist.
 */
import { timingSafeEqual } from "node:crypto";
import { HttpServerRequest, HttpServerResponse } from "@effect/platform";
import { Effect } from "effect";
import { isAppHostUrl } from "../../contract/web-origins.ts";
import { agentApplication } from "../application.ts";

const PREFLIGHT_HEADERS = {
  "Access-Control-Allow-Methods": "GET, POST, OPTIONS",
  "Access-Control-Allow-Headers": "Content-Type, Authorization, sentry-trace, baggage",
  "Access-Control-Max-Age": "86400",
};

/**
 * The only routes that an agent's `kelto` tool needs. A command that could start a chat would
 * escape its sandbox.
 */
const ROUTES_OF_AGENTS = ["GET /ping", "POST /dcp/plugin/execute"];

/** A request without an origin comes from a program on this machine and needs only a token. */
export const requireOriginAndToken = <R>(
  tokens: { readonly window: string | undefined; readonly agents: string },
  routes: Effect.Effect<HttpServerResponse.HttpServerResponse, never, R>,
) =>
  Effect.gen(function* () {
    const { method, url, headers } = yield* HttpServerRequest.HttpServerRequest;
    const { origin, authorization } = headers;
    const pathName = url.split("?")[0];
    const isForAgents = ROUTES_OF_AGENTS.includes(`${method} ${pathName}`);
    const isAllowed = origin !== undefined && isAppHostUrl(origin, agentApplication().isPackaged);
    const cors = { ...(isAllowed && { "Access-Control-Allow-Origin": origin }), Vary: "Origin" };
    const refuse = (status: number, error: string) =>
      HttpServerResponse.unsafeJson({ error }, { status, headers: cors });

    if (method === "OPTIONS") {
      return isAllowed
        ? HttpServerResponse.empty({ status: 204, headers: { ...cors, ...PREFLIGHT_HEADERS } })
        : HttpServerResponse.empty({ status: 403, headers: cors });
    }
    if (origin !== undefined && !isAllowed) return refuse(403, "Origin not allowed");
    const isKnown =
      verifyBearerToken(tokens.window, authorization) ||
      (isForAgents && verifyBearerToken(tokens.agents, authorization));
    if (!isKnown) {
      yield* Effect.logWarning("[LocalAgentServer] Loopback auth rejected", {
        method,
        pathName,
        origin: origin ?? null,
        authorization: redactBearerToken(authorization),
        reason: authorization === undefined ? "missing-token" : "invalid-token",
      });
      return refuse(401, "Unauthorized");
    }
    return HttpServerResponse.setHeaders(yield* routes, cors);
  });

function verifyBearerToken(expected: string | undefined, header: string | undefined): boolean {
  const token = parseBearerToken(header);
  if (!expected || token === undefined) return false;
  const [wanted, given] = [Buffer.from(expected), Buffer.from(token)];
  return wanted.length === given.length && timingSafeEqual(wanted, given);
}

function redactBearerToken(header: string | undefined): string {
  if (header === undefined) return "missing";
  const token = parseBearerToken(header);
  if (token === undefined) return "malformed";
  return token.length <= 8
    ? "Bearer [redacted]"
    : `Bearer ${token.slice(0, 4)}...${token.slice(-4)}`;
}

function parseBearerToken(header: string | undefined): string | undefined {
  return header?.startsWith("Bearer ")
    ? header.slice("Bearer ".length).trim() || undefined
    : undefined;
}
