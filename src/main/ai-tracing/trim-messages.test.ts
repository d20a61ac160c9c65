/*
 * Tests the shortening of chats first on plain lists and then on span attributes, where the chats
 * are JSON text. Chats are written as role letters, and each message holds its own index, so a
 * result shows exactly which messages survived. The processor changes the attributes object it is
 * given, and the tests inspect that same object.
 */
import type { Attributes } from "@opentelemetry/api";
import type { ReadableSpan } from "@opentelemetry/sdk-trace-node";
import { describe, expect, it } from "vitest";
import { MessageTrimmingSpanProcessor, trimMessages } from "./trim-messages.ts";

/** Creates a chat from the first letters of its roles. */
function chat(roles: string): object[] {
  const names = { s: "system", u: "user", a: "assistant" } as Record<string, string>;
  return roles.split("").map((letter, index) => ({ role: names[letter], content: index }));
}
const note = (count: number) => ({
  role: "system",
  content: `[${count} messages trimmed for observability]`,
});

describe("trimMessages", () => {
  // Numbers are indexes into the original chat. For "suaua", messages 0 and 3 stay out of five, so
  // the note counts 3. For "aaua" there is no system message, so the note follows the user
  // message.
  it.each([
    ["suaua", [0, note(3), 3]],
    ["aaua", [2, note(3)]],
    ["asaa", [1, note(3)]],
    ["ssuu", [0, note(2), 3]],
    ["aaa", [1, 2]],
    ["ua", [0, 1]],
  ])("shortens a chat with the roles %s", (roles, kept) => {
    const messages = chat(roles);
    expect(trimMessages(messages)).toEqual(
      kept.map((one) => (typeof one === "number" ? messages[one] : one)),
    );
  });
});

describe("MessageTrimmingSpanProcessor", () => {
  const long = JSON.stringify(chat("suaua"));
  const short = JSON.stringify(trimMessages(chat("suaua")));

  function ended(
    name: string,
    attributes: Attributes,
    processor = new MessageTrimmingSpanProcessor({ withStatistics: false }),
  ) {
    // The cast is enough because onEnd reads only the name and the attributes.
    processor.onEnd({ name, attributes } as ReadableSpan);
    return attributes;
  }

  // A root name must match fully or be followed by a space, so "ai.streamText.doStream" and
  // "invoke_agents" are still shortened.
  it.each([
    ["ai.streamText", long],
    ["invoke_agent helper", long],
    ["ai.streamText.doStream", short],
    ["invoke_agents", short],
  ])("shortens chats only in spans of single model calls: %s", (name, messages) => {
    expect(ended(name, { "gen_ai.input.messages": long })).toEqual({
      "gen_ai.input.messages": messages,
    });
  });

  it("shortens chats inside prompts, and keeps values that are no chats", () => {
    // One value does not parse, one parses to a number, and one is a real chat under a name that
    // is not on the list.
    const others = { "ai.prompt.messages": "[broken", "gen_ai.output.messages": "7", other: long };
    const prompt = `{"system":"be kind","messages":${long}}`;
    expect(ended("chat", { ...others, "ai.prompt": prompt })).toEqual({
      ...others,
      "ai.prompt": `{"system":"be kind","messages":${short}}`,
    });
  });

  it("counts the removed characters when statistics are on", () => {
    const processor = new MessageTrimmingSpanProcessor({ withStatistics: true });
    ended("chat", { "gen_ai.input.messages": long, "gen_ai.output.messages": "[]" }, processor);
    // A root span adds its name but no sizes, so the totals below come from the first span alone.
    // The 2 is the length of "[]", which stays the same.
    ended("ai.streamText", { "gen_ai.input.messages": long }, processor);
    expect(processor.statistics).toEqual({
      spanNames: ["chat", "ai.streamText"],
      sizeBefore: long.length + 2,
      sizeAfter: short.length + 2,
      trimmedSpans: 1,
    });
    processor.resetStatistics();
    expect(processor.statistics?.spanNames).toEqual([]);
  });
});
