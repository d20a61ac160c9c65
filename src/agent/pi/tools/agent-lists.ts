/**
 * Reads and saves the agent's lists in the cloud, for the tools for todos and assumptions. The
 * tools run inside Pi, outside the sandbox, and read the credentials from Pi's environment at each
 * call.
 */
import { postRpcRequest } from "../../../agent-rpc/envelope.ts";
import { isPlainRecord } from "../../../base/untyped-values.ts";
import { newestToken } from "../../work-dir/env-file.ts";
import type { PiToolResult } from "../extension-api.ts";

export const RPC_LIMIT_MS = 30_000;

type Fields = Readonly<Record<string, unknown>>;

export function readAgentCredentials(env: NodeJS.ProcessEnv) {
  const { HALVEX_AGENT_ID: agentId, HALVEX_JWT_TOKEN: cliToken } = env;
  const { HALVEX_SERVER_URL: serverUrl, HALVEX_ORG_ID: orgId } = env;
  return agentId && cliToken && serverUrl && orgId
    ? { agentId, cliToken, serverUrl, orgId }
    : undefined;
}

/**
 * Returns a function that calls the cloud. `envFile` holds the token of the newest message.
 * `failureText` returns the error message for a failed call. It gets the cloud's reply, if there
 * was one.
 */
export function agentRpcCaller(
  toolName: string,
  envFile: string,
  failureText: (operation: string, response: Fields | undefined) => string,
) {
  return async (operation: string, fields: object, signal: AbortSignal | undefined) => {
    const credentials = readAgentCredentials(process.env);
    if (!credentials)
      throw new Error(`${toolName} is unavailable: missing Kelto agent credentials`);
    const { id, response } = await postRpcRequest(
      { ...credentials, cliToken: newestToken(envFile) ?? credentials.cliToken },
      operation,
      { agentId: credentials.agentId, ...fields },
      RPC_LIMIT_MS,
      signal,
    );
    if (!response.ok) throw new Error(`eRPC ${operation} failed: ${response.status}`);
    const reply = recordsOf(await response.json()).find(({ requestId }) => requestId === id);
    const exit = reply?.["_tag"] === "Exit" ? reply["exit"] : undefined;
    if (isPlainRecord(exit) && exit["_tag"] === "Success") return exit["value"];
    throw new Error(failureText(operation, reply));
  };
}

export function recordsOf(list: unknown): Fields[] {
  return Array.isArray(list) ? list.filter(isPlainRecord) : [];
}

export function oneOf<Word>(words: readonly Word[], value: unknown): Word | undefined {
  return words.find((word) => word === value);
}

/** Returns the time and the turn of a stored entry. Missing fields get default values. */
export function timeOf({ timestamp, turnIndex }: Fields, now: string) {
  return {
    timestamp: typeof timestamp === "string" ? timestamp : now,
    turnIndex: typeof turnIndex === "number" ? turnIndex : 0,
  };
}

/** Builds a JSON Schema in which all parameters are strings, and only `action` is required. */
export function toolParameters(
  parameters: Readonly<Record<string, { description: string; enum?: readonly string[] }>>,
) {
  const properties = Object.fromEntries(
    Object.entries(parameters).map(([name, rules]) => [name, { type: "string", ...rules }]),
  );
  return { type: "object", properties, required: ["action"], additionalProperties: false };
}

export function toolResult(value: object): PiToolResult {
  return { content: [{ type: "text", text: JSON.stringify(value) }], details: value };
}
