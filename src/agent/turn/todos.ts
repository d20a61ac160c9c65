/** Copies OpenCode's to-do list into the answer and to the cloud while a turn runs. */
import type { UIMessageChunk } from "ai";
import { AgentTodo } from "../../agent-rpc/records/todos.ts";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { isPlainRecord, stringOrNull } from "../../base/untyped-values.ts";
import { callLocalAgentRpc } from "../cloud/cloud-saves.ts";
import type { LocalAgentContext } from "../records.ts";
import type { OpencodeRuntime } from "../runtimes/records.ts";

const SAVE_DELAY_MS = 500;
const RPC_TIMEOUT_MS = 15_000;

/** Resolves after the turn's end, when the last list has been saved. Never fails. */
export async function syncOpencodeTodos(options: {
  readonly runtime: Pick<OpencodeRuntime, "clientManager" | "requestDirectory">;
  readonly getSessionId: () => string | undefined;
  readonly context: LocalAgentContext;
  readonly write: (chunk: UIMessageChunk) => void;
  readonly turnEnded: AbortSignal;
}): Promise<void> {
  const { runtime, getSessionId, context, write, turnEnded } = options;
  const saver = createTodoSaver(context);
  try {
    const client = await runtime.clientManager.getClient();
    const { stream } = await client.event.subscribe(
      { directory: runtime.requestDirectory },
      // By default the client tries to reconnect for ever, even if its server has ended.
      { signal: turnEnded, sseMaxRetryAttempts: 1 },
    );
    console.log("[LocalAgentServer] Subscribed to OpenCode events for todo sync");
    let sessionId = getSessionId();
    for await (const event of stream) {
      if (event.type !== "todo.updated") continue;
      sessionId ??= getSessionId() ?? event.properties.sessionID;
      if (event.properties.sessionID !== sessionId) continue;
      const todos = normalizeRuntimeTodos(event.properties.todos);
      write({
        type: "data-todos",
        id: "todos-state",
        data: { todos, summary: todoSummary(todos) },
      });
      saver.saveSoon(todos);
    }
  } catch (error) {
    if (!turnEnded.aborted) {
      const message = errorMessageWithCause(error);
      console.warn("[LocalAgentServer] Todo event subscription failed (non-fatal):", message);
    }
  }
  await saver.saveNow();
}

/**
 * Saves one list at a time, so that an older list never arrives after a newer one. If a save fails,
 * the next one sends the list again.
 */
function createTodoSaver(context: LocalAgentContext) {
  let due: readonly AgentTodo[] | undefined;
  let timer: NodeJS.Timeout | undefined;
  let saving = Promise.resolve();
  const saveDue = async () => {
    const todos = due;
    if (todos === undefined) return;
    try {
      await mergeAndSaveTodos(context, todos);
      if (due === todos) due = undefined;
    } catch (error) {
      const message = errorMessageWithCause(error);
      console.warn("[LocalAgentServer] Failed to sync OpenCode todos:", message);
    }
  };
  const saveNow = () => {
    clearTimeout(timer);
    return (saving = saving.then(saveDue));
  };
  const saveSoon = (todos: readonly AgentTodo[]) => {
    due = todos;
    clearTimeout(timer);
    timer = setTimeout(saveNow, SAVE_DELAY_MS);
  };
  return { saveSoon, saveNow };
}

/** Replaces OpenCode's earlier to-dos in the cloud, and keeps those that have another source. */
async function mergeAndSaveTodos(context: LocalAgentContext, ofRuntime: readonly AgentTodo[]) {
  const { agentId } = context;
  const others = (await loadAgentTodos(context)).filter(({ source }) => source !== "opencode");
  const todos = [...others, ...ofRuntime];
  await callLocalAgentRpc(context, "SaveAgentTodos", { agentId, todos }, RPC_TIMEOUT_MS);
}

async function loadAgentTodos(context: LocalAgentContext): Promise<AgentTodo[]> {
  const { agentId } = context;
  const answer = await callLocalAgentRpc(context, "GetAgentTodos", { agentId }, RPC_TIMEOUT_MS);
  return todoListOf(answer).map(
    ({ id, content, status, timestamp, turnIndex, priority, source }) => ({
      id: stringOrNull(id) ?? "",
      content: stringOrNull(content) ?? "",
      status: statusOf(status),
      timestamp: stringOrNull(timestamp) ?? new Date().toISOString(),
      turnIndex: typeof turnIndex === "number" ? turnIndex : 0,
      ...(Boolean(priority) && { priority: priorityOf(priority) }),
      source: source === "opencode" ? source : "agent",
    }),
  );
}

function normalizeRuntimeTodos(list: unknown): AgentTodo[] {
  return todoListOf(list).map(({ id, content, status, priority }, position) => ({
    // The cloud requires an id, which OpenCode does not send.
    id: stringOrNull(id) ?? `opencode-${position}`,
    content: stringOrNull(content) ?? "",
    status: statusOf(status),
    timestamp: new Date().toISOString(),
    turnIndex: 0,
    priority: priorityOf(priority),
    source: "opencode",
  }));
}

function todoSummary(todos: readonly AgentTodo[]) {
  const summary = { pending: 0, in_progress: 0, completed: 0, cancelled: 0, total: todos.length };
  for (const { status } of todos) summary[status] += 1;
  return summary;
}

function todoListOf(value: unknown) {
  const list = isPlainRecord(value) ? value["todos"] : value;
  return Array.isArray(list) ? list.filter(isPlainRecord) : [];
}

const statusOf = (value: unknown) =>
  AgentTodo.fields.status.literals.find((status) => status === value) ?? "pending";

const priorityOf = (value: unknown) => (value === "high" || value === "low" ? value : "medium");
