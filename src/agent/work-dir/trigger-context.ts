/**
 * Writes the event that started an automation into a file for the agent, because the event can be
 * large.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Schema } from "effect";
import { callAgentRpc } from "../../agent-rpc/plain-client.ts";
import { isObjectRecord } from "../../base/untyped-values.ts";
import { normalizeServerUrl } from "../cloud/server-url.ts";
import type { LocalAgentContext } from "../records.ts";

export class GetTriggerEventRpcError extends Schema.TaggedError<GetTriggerEventRpcError>()(
  "GetTriggerEventRpcError",
  { message: Schema.String },
) {}

const FETCH_LIMIT_MS = 15_000;

/** Returns variables with the file's path and size, or none if no event started the agent. */
export async function resolveTriggerContextEnv(
  workDir: string,
  context: LocalAgentContext,
): Promise<Readonly<Record<string, string>>> {
  const { additionalEnvVars, cliToken, orgId, serverUrl } = context;
  const eventId = additionalEnvVars?.find(({ name }) => name === "HALVEX_TRIGGER_EVENT_ID")?.value;
  if (!eventId) return {};
  const cloudServerUrl = normalizeServerUrl(serverUrl);
  const { envVars } = await materializeTriggerContextForLocalAgent({
    workDir,
    eventId,
    cliToken,
    orgId,
    cloudServerUrl,
  });
  return envVars;
}

async function materializeTriggerContextForLocalAgent(request: {
  readonly workDir: string;
  readonly eventId: string;
  readonly cliToken: string;
  readonly orgId: string;
  readonly cloudServerUrl: string;
}) {
  const { workDir, eventId, cliToken, orgId, cloudServerUrl: serverUrl } = request;
  const event = await callAgentRpc(
    { serverUrl, cliToken, orgId },
    "GetTriggerEvent",
    { eventId },
    FETCH_LIMIT_MS,
  );
  if (!isObjectRecord(event) || !("context" in event)) {
    const shown = JSON.stringify(event ?? null).slice(0, 200);
    throw new GetTriggerEventRpcError({
      message: `GetTriggerEvent returned unexpected shape: ${shown}`,
    });
  }

  const path = join(workDir, ".opencode", "trigger", "context.json");
  const text = JSON.stringify(event["context"], null, 2);
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
  const [bytes, lines] = [Buffer.byteLength(text), text.split("\n").length - 1];
  console.log("[LocalAgentServer] Materialized trigger context", {
    path,
    bytes,
    lines,
    eventType: event["eventType"],
    eventId: event["id"],
  });
  return {
    envVars: {
      HALVEX_TRIGGER_CONTEXT_PATH: path,
      HALVEX_TRIGGER_CONTEXT_BYTES: String(bytes),
      HALVEX_TRIGGER_CONTEXT_LINES: String(lines),
    },
  };
}
