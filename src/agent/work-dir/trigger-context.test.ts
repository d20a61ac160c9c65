import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { expect, it, vi } from "vitest";
import { loopbackServer } from "../../base/testing/loopback-server.ts";
import {
  setUpTestAgentApplication,
  testContext,
} from "../runtimes/testing/test-agent-application.ts";
import { resolveTriggerContextEnv } from "./trigger-context.ts";

it("writes the event's context to a file, and rejects an event without context", async () => {
  const { temporary: workDir } = setUpTestAgentApplication();
  const events: Record<string, object> = { good: { context: { a: "é" } }, odd: {} };
  const cloud = await loopbackServer(async (request, response) => {
    const { id, payload } = (await json(request)) as { id: string; payload: { eventId: string } };
    const exit = { _tag: "Success", value: events[payload.eventId] };
    response.end(JSON.stringify([{ _tag: "Exit", requestId: id, exit }]));
  });
  // The agent server uses this port for every cloud on this computer.
  vi.stubEnv("VITE_PORT", String(cloud.port));
  const startedBy = (value: string) =>
    resolveTriggerContextEnv(
      workDir,
      testContext({
        serverUrl: cloud.url,
        additionalEnvVars: [{ name: "HALVEX_TRIGGER_EVENT_ID", value }],
      }),
    );

  expect(await startedBy("")).toEqual({});
  await expect(startedBy("odd")).rejects.toThrow("GetTriggerEvent returned unexpected shape: {}");
  expect(readdirSync(workDir)).toEqual([]);
  const path = join(workDir, ".opencode/trigger/context.json");
  expect(await startedBy("good")).toEqual({
    HALVEX_TRIGGER_CONTEXT_PATH: path,
    HALVEX_TRIGGER_CONTEXT_BYTES: "15",
    HALVEX_TRIGGER_CONTEXT_LINES: "2",
  });
  expect(readFileSync(path, "utf8")).toBe('{\n  "a": "é"\n}');
});
