/**
 * The tool with which the agent keeps its task list in the chat. If a request to the cloud fails,
 * the tool call succeeds, and its result contains the error.
 */
import { randomUUID } from "node:crypto";
import type { AgentTodo } from "../../../agent-rpc/records/todos.ts";
import { errorMessage } from "../../../base/error-cause.ts";
import type { PiExtensionApi } from "../extension-api.ts";
import {
  agentRpcCaller,
  oneOf,
  recordsOf,
  RPC_LIMIT_MS,
  timeOf,
  toolParameters,
  toolResult,
} from "./agent-lists.ts";

const NAME = "manage_todos";
const ACTIONS = ["add", "update", "cancel", "cancel_stale", "list", "clear"] as const;
const STATUSES = ["pending", "in_progress", "completed", "cancelled"] as const;
const PRIORITIES = ["high", "medium", "low"] as const;

interface Input {
  readonly action: (typeof ACTIONS)[number];
  readonly content?: string;
  readonly status?: AgentTodo["status"];
  readonly todoId?: string;
}

export function registerTodosTool(pi: PiExtensionApi, envFile: string): void {
  const send = agentRpcCaller(
    NAME,
    envFile,
    (operation) => `eRPC ${operation} returned an invalid response`,
  );
  const call: typeof send = (operation, ...rest) =>
    send(operation, ...rest).catch((error: Error) => {
      if (error.name !== "TimeoutError") throw error;
      throw new Error(`eRPC ${operation} timed out after ${RPC_LIMIT_MS}ms`);
    });
  pi.registerTool<Input>({
    name: NAME,
    label: "Todos",
    description:
      "Keep the task list that the user sees in the chat up to date: the steps that you plan, their progress, and stale work that you cancel on a follow-up.",
    promptSnippet: "Keep the task list that the user sees in the chat up to date",
    promptGuidelines: [
      "For work with several steps, add short todos up front and keep exactly one of them in_progress at any time.",
      "Move statuses along as the work advances. On a follow-up, cancel pending or in-progress todos that have gone stale.",
      "Completed todos stay as history. Do not clear the list merely because a turn ends.",
    ],
    executionMode: "sequential",
    parameters: toolParameters({
      action: { enum: ACTIONS, description: "What to do" },
      content: { description: "The step, in a few words; required for add" },
      status: { enum: STATUSES, description: "For add and update; a new todo is pending" },
      todoId: { description: "The todo to update or cancel" },
    }),
    async execute(_toolCallId, input, signal) {
      try {
        const now = new Date().toISOString();
        const stored = normalise(await call("GetAgentTodos", {}, signal), now);
        const { todo, todos } = apply(stored, input, now);
        if (input.action !== "list") await call("SaveAgentTodos", { todos }, signal);
        return toolResult({
          success: true,
          ...(todo && { todo }),
          todos,
          summary: summarise(todos),
        });
      } catch (error) {
        return toolResult({ success: false, error: errorMessage(error) });
      }
    },
  });
}

function normalise(list: unknown, now: string): AgentTodo[] {
  return recordsOf(list).flatMap((entry) => {
    const { id, content, status, source } = entry;
    if (typeof id !== "string" || typeof content !== "string") return [];
    const priority = oneOf(PRIORITIES, entry["priority"]);
    return {
      id,
      content,
      status: oneOf(STATUSES, status) ?? "pending",
      ...timeOf(entry, now),
      ...(priority && { priority }),
      source: source === "opencode" ? source : "agent",
    };
  });
}

/** The agent changes only its own todos. Their source is "opencode", even if Pi runs the agent. */
const isOwn = ({ source }: AgentTodo) => source === "opencode";

function apply(
  stored: AgentTodo[],
  { action, content, status, todoId }: Input,
  now: string,
): { todo?: AgentTodo; todos: AgentTodo[] } {
  const cancel = (todo: AgentTodo): AgentTodo => ({ ...todo, status: "cancelled", timestamp: now });
  switch (action) {
    case "list":
      return { todos: stored };
    case "clear":
      return { todos: stored.filter((todo) => !isOwn(todo)) };
    case "cancel_stale": {
      const isOpen = ({ status }: AgentTodo) => status === "pending" || status === "in_progress";
      return { todos: stored.map((todo) => (isOwn(todo) && isOpen(todo) ? cancel(todo) : todo)) };
    }
    case "add": {
      if (!content) throw new Error("content is required for add");
      const todo: AgentTodo = {
        id: randomUUID(),
        content,
        status: status ?? "pending",
        timestamp: now,
        turnIndex: 0,
        priority: "medium",
        source: "opencode",
      };
      return { todo, todos: [...stored, todo] };
    }
    case "update":
    case "cancel": {
      if (!todoId) throw new Error("todoId is required");
      const old = stored.find((todo) => todo.id === todoId && isOwn(todo));
      if (!old) throw new Error(`Todo with id ${todoId} not found`);
      const todo =
        action === "cancel"
          ? cancel(old)
          : {
              ...old,
              content: content || old.content,
              status: status ?? old.status,
              timestamp: now,
            };
      return { todo, todos: stored.with(stored.indexOf(old), todo) };
    }
  }
}

function summarise(todos: readonly AgentTodo[]) {
  const count = (wanted: string) => todos.filter(({ status }) => status === wanted).length;
  return {
    ...Object.fromEntries(STATUSES.map((status) => [status, count(status)])),
    total: todos.length,
  };
}
