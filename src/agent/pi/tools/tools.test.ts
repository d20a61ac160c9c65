import { randomUUID } from "node:crypto";
import { Effect } from "effect";
import { expect, it, onTestFinished, vi } from "vitest";
import { agentRpcAnswers } from "../../../../dev/product/agent-rpc-answers.ts";
import { AgentRpcError } from "../../../agent-rpc/errors.ts";
import {
  type AgentRpcAnswers,
  startAgentRpcService,
} from "../../../agent-rpc/testing/agent-rpc-service.ts";
import type { PiExtensionApi, PiTool } from "../extension-api.ts";
import { registerAssumptionsTool } from "./assumptions.ts";
import { registerTodosTool } from "./todos.ts";

async function toolOf(
  register: (pi: PiExtensionApi, envFile: string) => void,
  answers: AgentRpcAnswers = {},
) {
  const { serverUrl, close } = await startAgentRpcService({ ...agentRpcAnswers(), ...answers });
  onTestFinished(close);
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("HALVEX_SERVER_URL", serverUrl).stubEnv("HALVEX_AGENT_ID", randomUUID());
  vi.stubEnv("HALVEX_JWT_TOKEN", "token")
    .stubEnv("HALVEX_ORG_ID", "org")
    .stubEnv("HALVEX_ASSUMPTIONS_ENABLED", "true");
  let tool: PiTool<object> | undefined;
  const pi = {
    on() {},
    sendMessage() {},
    registerTool: (given: object) => void (tool = given as PiTool<object>),
  };
  register(pi, "/dev/null");
  const context = { sessionManager: { getBranch: () => [] } };
  return async (input: object) => {
    const { content } = await tool!.execute("call", input, undefined, undefined, context);
    return JSON.parse(content[0]!.text);
  };
}

const refusal = () => Effect.fail(new AgentRpcError({ message: "Read only" }));

it("changes the agent's own todos, but no todos from other sources", async () => {
  const todo = (id: string, status: "pending" | "completed", source?: "opencode") => ({
    id,
    content: "",
    status,
    timestamp: "then",
    turnIndex: 0,
    source,
  });
  const todos = await toolOf(registerTodosTool, {
    GetAgentTodos: () =>
      Effect.succeed([
        todo("theirs", "pending"),
        todo("open", "pending", "opencode"),
        todo("done", "completed", "opencode"),
      ]),
  });
  const statuses = async (input: object) =>
    (await todos(input)).todos.map(({ status }: { status: string }) => status).join();
  expect(await statuses({ action: "cancel_stale" })).toBe("pending,cancelled,completed");
  expect(await statuses({ action: "update", todoId: "open", status: "in_progress" })).toBe(
    "pending,in_progress,completed",
  );
  expect(await statuses({ action: "cancel", todoId: "done" })).toBe("pending,pending,cancelled");
  expect((await todos({ action: "clear" })).todos).toMatchObject([
    { id: "theirs", source: "agent" },
  ]);
  expect((await todos({ action: "add", content: "More" })).summary).toEqual({
    pending: 3,
    in_progress: 0,
    completed: 1,
    cancelled: 0,
    total: 4,
  });
  expect(await todos({ action: "update", todoId: "theirs" })).toEqual({
    success: false,
    error: "Todo with id theirs not found",
  });
});

it("adds, updates, supersedes and lists assumptions", async () => {
  const assumptions = await toolOf(registerAssumptionsTool);
  const { assumption } = await assumptions({
    action: "add",
    content: "Net of tax",
    rationale: "Usual",
  });
  await assumptions({ action: "update", assumptionId: assumption.id, content: "", rationale: "" });
  await assumptions({ action: "supersede", assumptionId: assumption.id });
  expect((await assumptions({ action: "list" })).assumptions).toMatchObject([
    { content: "Net of tax", rationale: "", status: "superseded" },
  ]);
  await expect(assumptions({ action: "update" })).rejects.toThrow("assumptionId is required");
});

it("a failed save is a normal result of the todos tool, but an error of the assumptions tool", async () => {
  const answers = { SaveAgentTodos: refusal, SaveAgentAssumptions: refusal };
  const [todos, assumptions] = [
    await toolOf(registerTodosTool, answers),
    await toolOf(registerAssumptionsTool, answers),
  ];
  for (const tool of [todos, assumptions])
    expect((await tool({ action: "list" })).success).toBe(true);
  const add = { action: "add", content: "x" };
  expect((await todos(add)).error).toBe("eRPC SaveAgentTodos returned an invalid response");
  await expect(assumptions(add)).rejects.toThrow("eRPC SaveAgentAssumptions failed: Read only");
  vi.stubEnv("HALVEX_JWT_TOKEN", "");
  expect((await todos(add)).error).toContain("missing Kelto agent credentials");
});
