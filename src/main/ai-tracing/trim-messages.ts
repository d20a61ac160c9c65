/**
 * Shortens the chat histories in spans. Every model call of an agent's turn repeats the history so
 * far, so only the span of the whole turn keeps it.
 */
import type { AttributeValue } from "@opentelemetry/api";
import type { ReadableSpan, SpanProcessor } from "@opentelemetry/sdk-trace-node";
import { isObjectRecord, isPlainRecord } from "../../base/untyped-values.ts";

/** Names of spans for a whole turn. A space and the name of an agent or a model can follow. */
const AI_ROOT_SPAN_NAMES = [
  "invoke_agent",
  "ai.streamText",
  "ai.generateText",
  "ai.streamObject",
  "ai.generateObject",
];

type Trim = (value: AttributeValue | undefined) => AttributeValue | undefined;
const TRIMMED_ATTRIBUTES: readonly (readonly [name: string, trim: Trim])[] = [
  ["gen_ai.input.messages", trimHistory],
  ["gen_ai.output.messages", trimHistory],
  ["ai.prompt.messages", trimHistory],
  ["gen_ai.request.messages", trimHistory],
  ["gen_ai.response.messages", trimHistory],
  ["ai.prompt", trimPrompt],
];

/** How much trimming has saved. Sizes count the characters of all `TRIMMED_ATTRIBUTES`. */
export interface TrimStatistics {
  readonly spanNames: string[];
  sizeBefore: number;
  sizeAfter: number;
  trimmedSpans: number;
}

export class MessageTrimmingSpanProcessor implements SpanProcessor {
  /** Undefined unless `withStatistics` is set. */
  statistics: TrimStatistics | undefined;

  constructor(options: { readonly withStatistics: boolean }) {
    if (options.withStatistics) this.resetStatistics();
  }

  resetStatistics(): void {
    this.statistics = { spanNames: [], sizeBefore: 0, sizeAfter: 0, trimmedSpans: 0 };
  }

  onStart(): void {}

  /** Changes the span itself, so that later processors also get the shortened histories. */
  onEnd({ name: spanName, attributes }: ReadableSpan): void {
    this.statistics?.spanNames.push(spanName);
    if (AI_ROOT_SPAN_NAMES.some((name) => `${spanName} `.startsWith(`${name} `))) return;
    let isTrimmed = false;
    for (const [name, trim] of TRIMMED_ATTRIBUTES) {
      const before = attributes[name];
      const after = trim(before);
      if (after !== before) {
        attributes[name] = after;
        isTrimmed = true;
      }
      if (this.statistics !== undefined) {
        this.statistics.sizeBefore += sizeOf(before);
        this.statistics.sizeAfter += sizeOf(after);
      }
    }
    if (isTrimmed && this.statistics !== undefined) this.statistics.trimmedSpans++;
  }

  async forceFlush(): Promise<void> {}
  async shutdown(): Promise<void> {}
}

/**
 * Keeps the first system message and the last user message. If there is neither, keeps the last two
 * messages.
 */
export function trimMessages(messages: readonly unknown[]): readonly unknown[] {
  if (messages.length <= 2) return messages;
  const first = messages.find((message) => hasRole(message, "system"));
  const last = messages.findLast((message) => hasRole(message, "user"));
  const [head, ...rest] = [first, last].filter((message) => message !== undefined);
  if (head === undefined) return messages.slice(-2);
  const trimmed = messages.length - 1 - rest.length;
  const content = `[${trimmed} messages trimmed for observability]`;
  return [head, { role: "system", content }, ...rest];
}

/**
 * Accepts a list of messages, or its JSON text. Returns the same value if there is nothing to trim.
 */
function trimHistory(value: AttributeValue | undefined): AttributeValue | undefined {
  if (Array.isArray(value)) return trimMessages(value) as AttributeValue;
  const messages = parsedJson(value);
  const trimmed = Array.isArray(messages) ? trimMessages(messages) : messages;
  return trimmed === messages ? value : JSON.stringify(trimmed);
}

/** Accepts the JSON text of an object with a list of `messages`. */
function trimPrompt(value: AttributeValue | undefined): AttributeValue | undefined {
  const prompt = parsedJson(value);
  if (!isPlainRecord(prompt) || !Array.isArray(prompt["messages"])) return value;
  const messages = trimMessages(prompt["messages"]);
  return messages === prompt["messages"] ? value : JSON.stringify({ ...prompt, messages });
}

function parsedJson(value: unknown): unknown {
  try {
    return typeof value === "string" ? JSON.parse(value) : undefined;
  } catch {
    return undefined;
  }
}

function hasRole(message: unknown, role: string): boolean {
  return isObjectRecord(message) && message["role"] === role;
}

function sizeOf(value: AttributeValue | undefined): number {
  return (typeof value === "string" ? value : (JSON.stringify(value) ?? "")).length;
}
