import { expect, it } from "vitest";
import { explainInterruptions } from "./user-interruptions.ts";

const user = (created: number) => ({
  info: { role: "user", time: { created } },
  parts: [{ type: "text", text: "Also" }],
});
const ran = (tool: string) => ({ type: "tool", tool, state: { status: "completed" } });
const ended = (tool: string, error: string, output?: string) => ({
  type: "tool",
  tool,
  state: { status: "error", error, metadata: { interrupted: true, output }, time: {} },
});

const FINISH = /finish it too/;
const LOOK = /"error":"(?:Posted\\n\\n)?Tool execution aborted\. It may have done its work/;
const STOPPED = { error: { name: "MessageAbortedError" } };

it.each<{ when: string; answer?: object; completed?: number; parts: object[]; told?: RegExp }>([
  { when: "during a command", parts: [ran("bash")], told: FINISH },
  { when: "during a question to the user", parts: [ran("question")] },
  { when: "during the last words of an answer", parts: [] },
  { when: "before a stop", answer: STOPPED, parts: [ran("bash")] },
  { when: "after a stop between two steps", completed: 1, parts: [ran("bash")] },
  {
    when: "after a stop during a sub-agent",
    answer: STOPPED,
    parts: [ended("task", "Task cancelled")],
    told: LOOK,
  },
  {
    when: "after a stop during a command that did not end at once",
    answer: STOPPED,
    parts: [ended("bash", "Tool execution aborted", "Posted")],
    told: LOOK,
  },
  {
    when: "after a crash of OpenCode during a command",
    completed: NaN,
    parts: [{ type: "tool", tool: "bash", state: { status: "running", time: {} } }],
    told: LOOK,
  },
  {
    when: "after a stop during a question to the user",
    answer: STOPPED,
    parts: [ended("question", "Tool execution aborted")],
  },
])("an agent that gets a message $when is told: $told", (given) => {
  const { answer, completed = 3, parts, told } = given;
  const info = { role: "assistant", time: { completed }, ...answer };
  const chat = [user(0), { info, parts }, user(2)];
  explainInterruptions(chat as never);
  const text = JSON.stringify(chat);
  for (const remark of [FINISH, LOOK]) expect(remark.test(text)).toBe(remark === told);
});

it("only the newest message asks the agent to finish its work, also in later steps", () => {
  const step = () => ({
    info: { role: "assistant", time: { completed: 3 } },
    parts: [ran("bash")],
  });
  const chat = [user(0), step(), user(1), step(), user(2), step()];
  explainInterruptions(chat as never);
  expect(chat.map(({ parts }) => parts.length)).toEqual([1, 1, 1, 1, 2, 1]);
});
