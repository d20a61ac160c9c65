/** Removes what people and models wrote from the spans that leave this computer. */
import type { Attributes, AttributeValue, Context } from "@opentelemetry/api";
import type { ReadableSpan, Span, SpanProcessor } from "@opentelemetry/sdk-trace-node";

/**
 * Compared with the whole attribute name, including case. The list is not a default: it takes
 * effect only when passed as the keys option.
 */
export const AI_SENSITIVE_ATTRIBUTE_KEYS = [
  "gen_ai.embeddings.input",
  "gen_ai.input.messages",
  "gen_ai.output.messages",
  "gen_ai.prompt",
  "gen_ai.request.messages",
  "gen_ai.response.messages",
  "gen_ai.request.available_tools",
  "gen_ai.system_instructions",
  "gen_ai.tool.input",
  "gen_ai.tool.output",
  "gen_ai.tool.definitions",
  "gen_ai.tool.call.arguments",
  "gen_ai.tool.call.result",
  "ai.prompt",
  "ai.prompt.messages",
  "ai.prompt.tools",
  "ai.prompt.toolChoice",
  "ai.response.text",
  "ai.response.toolCalls",
  "ai.response.reasoning",
  "ai.response.object",
  "gen_ai.request.body",
  "ai.tool.args",
  "ai.tool.result",
  "input",
  "output",
];
/**
 * Catch the same kinds of names under other prefixes. The end anchor matters: "my.prompt.messages"
 * matches, while "my.prompt.messages.count" keeps its value.
 */
export const AI_SENSITIVE_ATTRIBUTE_PATTERNS = [
  /(?:^|\.)(?:input|output|prompt|response)\.messages$/,
  /(?:^|\.)system_instructions$/,
  /^gen_ai\.tool\.(?:definitions|call\.arguments|call\.result)$/,
];

export interface ScrubOptions {
  /**
   * Without keys, only the patterns decide.
   */
  readonly keys?: readonly string[];
  /**
   * Replaces the default patterns and does not extend them. Leave out the g flag, since test would
   * then remember its position from one name to the next.
   */
  readonly patterns?: readonly RegExp[];
  /** Added to every span. */
  readonly metadata?: Attributes;
}

/**
 * Gives the wrapped processor copies of the spans without sensitive values. Other processors still
 * get the complete spans.
 */
export class AttributeScrubbingSpanProcessor implements SpanProcessor {
  readonly #wrapped: SpanProcessor;
  readonly #keys: ReadonlySet<string>;
  readonly #patterns: readonly RegExp[];
  readonly #metadata: Attributes;

  constructor(wrapped: SpanProcessor, options: ScrubOptions = {}) {
    this.#wrapped = wrapped;
    this.#keys = new Set(options.keys);
    this.#patterns = options.patterns ?? AI_SENSITIVE_ATTRIBUTE_PATTERNS;
    this.#metadata = options.metadata ?? {};
  }

  onStart(span: Span, parent: Context): void {
    const copy = this.#copyOf(span);
    // The wrapped processor's writes land in the original span, already scrubbed, so other
    // processors see them in that form. Returning the copy keeps chained calls on this path.
    copy.setAttribute = (key, value) => {
      span.setAttribute(key, this.#scrubValue(key, value));
      return copy;
    };
    copy.setAttributes = (attributes) => {
      span.setAttributes(this.#scrub(attributes));
      return copy;
    };
    this.#wrapped.onStart(copy, parent);
  }

  onEnd(span: ReadableSpan): void {
    // This is a new object, not the copy from onStart, so a wrapped processor has to match the two
    // by span id and not by identity.
    this.#wrapped.onEnd(this.#copyOf(span));
  }

  forceFlush(): Promise<void> {
    return this.#wrapped.forceFlush();
  }

  shutdown(): Promise<void> {
    return this.#wrapped.shutdown();
  }

  /** The copy inherits from the span. A spread copy would lose the getters of the span's class. */
  #copyOf<S extends ReadableSpan>(span: S): S {
    // Builds new events or links, so the span's own stay complete. Metadata is not added to them.
    const scrubAll = <T extends { attributes?: Attributes }>(items: readonly T[]) =>
      items.map((item) => ({ ...item, attributes: this.#scrub(item.attributes) }));
    // The getters scrub at each read, so attributes set after onStart also show up. Metadata is
    // spread last: it wins over an attribute of the same name and is not scrubbed itself.
    return Object.create(span, {
      attributes: { get: () => ({ ...this.#scrub(span.attributes), ...this.#metadata }) },
      events: { get: () => scrubAll(span.events) },
      links: { get: () => scrubAll(span.links) },
    });
  }

  #scrub(attributes: Attributes = {}): Attributes {
    return Object.fromEntries(
      Object.entries(attributes).map(([key, value]) => [key, this.#scrubValue(key, value)]),
    );
  }

  /**
   * Only the name decides, never the content. A sensitive value is replaced as a whole, so a list
   * also becomes a single string.
   */
  #scrubValue<V extends AttributeValue | undefined>(key: string, value: V): V | string {
    const isSensitive = this.#keys.has(key) || this.#patterns.some((pattern) => pattern.test(key));
    return isSensitive ? "[REDACTED]" : value;
  }
}
