/** Shows the messages of a chat: words, reasoning, tool calls, questions, to-dos and sub-agents. */
import type { DynamicToolUIPart, UIMessage } from "ai";
import type { AgentTodo } from "../../../src/agent-rpc/records/todos.ts";
import { isPlainRecord, stringOrNull } from "../../../src/base/untyped-values.ts";
import { savedMessages, savedStatus } from "./chat-cloud.ts";
import type { ChatSession } from "./chat-session.ts";
import { element, field, result, row, stateBadge, type WorkState } from "./elements.ts";

type Part = UIMessage["parts"][number];

/**
 * Sends the user's answer to an agent's question. Undefined if the agent has stopped working on the
 * message.
 */
type Answer = ChatSession["answer"] | undefined;

interface QuestionInput {
  readonly questionId: string;
  readonly sessionId: string;
  readonly questions: { question: string; multiple?: boolean; options: { label: string }[] }[];
}

const SCRIPT_LINE = /^(?:CALL|FAIL|THINK|SLOW)\b.*/ms;
/**
 * Finds text about attached files that the desktop adds to a message for the agent. It is not
 * shown.
 */
const FOR_AGENT = /^\s*<context-definitions>/;
const TODO_MARKS = { pending: "○", in_progress: "◐", completed: "●", cancelled: "×" };

/**
 * Returns a function that shows the messages. It replaces only what has changed, so that opened
 * details and selected options stay as they are.
 */
export function transcriptIn(container: HTMLElement) {
  const drawn = new WeakMap<Element, string>();
  return (messages: readonly UIMessage[], answer: Answer) => {
    const blocks = messages.flatMap((message, index) =>
      message.parts.map((part) => ({
        part,
        role: message.role,
        answer: index === messages.length - 1 ? answer : undefined,
      })),
    );
    const isAtEnd = container.scrollHeight - container.scrollTop - container.clientHeight < 40;
    for (const [index, { part, role, answer }] of blocks.entries()) {
      const shown = container.children[index];
      const content = JSON.stringify([role, part, answer !== undefined]);
      if (shown && drawn.get(shown) === content) continue;
      const block = element("div", { className: role }, ...partView(part, answer));
      drawn.set(block, content);
      if (shown) shown.replaceWith(block);
      else container.append(block);
    }
    while (container.children.length > blocks.length) container.lastElementChild?.remove();
    if (isAtEnd) container.scrollTop = container.scrollHeight;
  };
}

function partView(part: Part, answer: Answer): (Node | string)[] {
  switch (part.type) {
    case "text": {
      if (FOR_AGENT.test(part.text)) return [];
      const script = SCRIPT_LINE.exec(part.text)?.[0];
      const words = part.text.replace(SCRIPT_LINE, "").trim();
      return [
        words,
        ...(script ? [element("small", { className: "code", title: script }, script)] : []),
      ];
    }
    case "reasoning":
      return [element("i", { className: "quiet" }, part.text)];
    case "dynamic-tool":
      return part.toolName === "opencode_question" && part.state === "input-available" && answer
        ? questionForm(part.input as QuestionInput, answer)
        : [toolView(part, answer !== undefined)];
    case "data-context":
      return (part.data as { items: { title: string }[] }).items.map(({ title }) =>
        element("div", { className: "quiet" }, title),
      );
    case "data-todos":
      return (part.data as { todos: AgentTodo[] }).todos.map(({ status, content }) =>
        element("div", { className: "todo", title: status }, `${TODO_MARKS[status]} ${content}`),
      );
    case "data-error":
      return [
        element("span", { className: "failed" }, (part.data as { errorText: string }).errorText),
      ];
    default:
      return [];
  }
}

function toolView(part: DynamicToolUIPart, isLive: boolean): HTMLElement {
  const input = isPlainRecord(part.input) ? part.input : {};
  const output = part.errorText ?? part.output ?? "";
  const subAgentId = isPlainRecord(output) ? stringOrNull(output["subAgentId"]) : null;
  const isDone =
    part.state === "output-available" && !(isPlainRecord(output) && output["status"] === "running");
  const [state, label]: [WorkState, string?] =
    part.state === "output-error"
      ? ["failed"]
      : isDone
        ? ["done"]
        : isLive
          ? ["running"]
          : ["waiting", "not finished"];
  const purpose = stringOrNull(input["description"]) ?? "";
  const content = element("div", {}, asCode(input), asCode(output));
  const fold = element(
    "details",
    {},
    element(
      "summary",
      {},
      element("code", {}, part.toolName),
      ` ${purpose} `,
      stateBadge(state, label),
    ),
    content,
  );
  if (subAgentId !== null) {
    fold.ontoggle = () => fold.open && content.replaceChildren(result(subAgentView(subAgentId)));
  }
  return fold;
}

async function subAgentView(agentId: string): Promise<Node> {
  const [{ status }, messages] = await Promise.all([savedStatus(agentId), savedMessages(agentId)]);
  const chat = element("div", { className: "transcript" });
  transcriptIn(chat)(messages, undefined);
  return element("div", {}, element("small", {}, `Its own agent in the cloud: ${status}`), chat);
}

function questionForm(input: QuestionInput, answer: ChatSession["answer"]): Node[] {
  const choices = input.questions.map(({ options, multiple = false }) =>
    element("select", { multiple }, ...options.map(({ label }) => new Option(label))),
  );
  const chosen = () =>
    choices.map((choice) => Array.from(choice.selectedOptions, ({ text }) => text));
  const outcome = element("div");
  const send = (answers?: string[][]) =>
    outcome.replaceChildren(result(answer(input, answers).then(() => "")));
  return [
    row(
      ...choices.map((choice, index) => field(input.questions[index]!.question, choice)),
      element("button", { className: "primary", onclick: () => send(chosen()) }, "Answer"),
      element("button", { onclick: () => send() }, "Dismiss"),
    ),
    outcome,
  ];
}

const asCode = (value: unknown) =>
  element("pre", {}, typeof value === "string" ? value : JSON.stringify(value, null, 2));
