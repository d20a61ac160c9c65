import { expect, it } from "vitest";
import { explainInterruptions } from "./user-interruptions.ts";

const user = () => ({ info: { role: "user" }, parts: [{ type: "text", text: "Also" }] });
const ran = (tool: string) => ({ type: "tool", tool, state: { status: "completed" } });
const ended = (tool: string, error: string, output?: string) => ({
  type: "tool",
  tool,
  state: { status: "error", error, metadata: { interrupted: true, output } },
});

const FINISH = /finish it too/;
const LOOK =
  /"error":"(?:Task cancelled|Posted\\n\\nTool execution aborted)\. It may have done its work/;

it.each<{ after: string; answer: object; parts: object[]; told?: RegExp }>([
  { after: "a command", answer: { finish: "tool-calls" }, parts: [ran("bash")], told: FINISH },
  { after: "a question to the user", answer: { finish: "tool-calls" }, parts: [ran("question")] },
  { after: "a complete answer", answer: { finish: "stop" }, parts: [] },
  { after: "a stop", answer: { error: { name: "MessageAbortedError" } }, parts: [ran("bash")] },
  {
    after: "a stop during a sub-agent",
    answer: { error: { name: "MessageAbortedError" } },
    parts: [ended("task", "Task cancelled")],
    told: LOOK,
  },
  {
    after: "a stop during a command that did not end at once",
    answer: { error: { name: "MessageAbortedError" } },
    parts: [ended("bash", "Tool execution aborted", "Posted")],
    told: LOOK,
  },
  {
    after: "a stop during a question to the user",
    answer: { error: { name: "MessageAbortedError" } },
    parts: [ended("question", "Tool execution aborted")],
  },
])("an agent that gets a message after $after is told: $told", ({ answer, parts, told }) => {
  const chat = [user(), { info: { role: "assistant", ...answer }, parts }, user()];
  explainInterruptions(chat as never);
  const text = JSON.stringify(chat);
  for (const remark of [FINISH, LOOK]) expect(remark.test(text)).toBe(remark === told);
});

it("only the newest message asks the agent to finish its work, also in later steps", () => {
  const step = () => ({ info: { role: "assistant", finish: "tool-calls" }, parts: [ran("bash")] });
  const chat = [user(), step(), user(), step(), user(), step()];
  explainInterruptions(chat as never);
  expect(chat.map(({ parts }) => parts.length)).toEqual([1, 1, 1, 1, 2, 1]);
});
