/*
 * Runs one span through a real tracer provider with two processors side by side: a plain one, and
 * one wrapped by the scrubber. Secrets are placed in the span's attributes, in a link, in an
 * event, and in writes that the wrapped processor makes at the start. The two in-memory exporters
 * then show what each side received.
 */
import {
  InMemorySpanExporter,
  NodeTracerProvider,
  SimpleSpanProcessor,
  type SpanProcessor,
} from "@opentelemetry/sdk-trace-node";
import { expect, it } from "vitest";
import {
  AI_SENSITIVE_ATTRIBUTE_KEYS,
  AttributeScrubbingSpanProcessor,
} from "./scrub-attributes.ts";

it("hides prompts and answers from the wrapped processor, but not from others", () => {
  const whole = new InMemorySpanExporter();
  const scrubbed = new InMemorySpanExporter();
  const wrapped: SpanProcessor = new SimpleSpanProcessor(scrubbed);
  // Writes through the span that the scrubber hands over. The calls are chained, so the second is
  // scrubbed only if setAttribute returns the copy and not the original span.
  wrapped.onStart = (span) => {
    span
      .setAttribute("output", "late secret")
      .setAttributes({ "ai.response.text": "late secret", late: 1 });
  };
  const provider = new NodeTracerProvider({
    spanProcessors: [
      new SimpleSpanProcessor(whole),
      new AttributeScrubbingSpanProcessor(wrapped, {
        keys: AI_SENSITIVE_ATTRIBUTE_KEYS,
        metadata: { "sentry.release": "1.2.3" },
      }),
    ],
  });
  const context = { traceId: "1".repeat(32), spanId: "2".repeat(16), traceFlags: 1 };
  // The first name is in the key list. The other two match only the default patterns, which still
  // apply because the options give none.
  const secrets = {
    input: "secret",
    "my.prompt.messages": "secret",
    "x.system_instructions": "secret",
  };
  const attributes = { ...secrets, "my.prompt.messages.count": 2, model: "m" };
  const span = provider
    .getTracer("test")
    .startSpan("chat", { attributes, links: [{ context, attributes }] });
  span.addEvent("asked", attributes);
  span.end();

  const hidden = {
    input: "[REDACTED]",
    "my.prompt.messages": "[REDACTED]",
    "x.system_instructions": "[REDACTED]",
    "my.prompt.messages.count": 2,
    model: "m",
  };
  const late = { output: "[REDACTED]", "ai.response.text": "[REDACTED]", late: 1 };
  const [sent] = scrubbed.getFinishedSpans();
  // The duration is inherited from the original span, which a spread copy would not guarantee.
  expect(sent).toMatchObject({ name: "chat", duration: [0, expect.any(Number)] });
  expect(sent?.attributes).toEqual({ ...hidden, ...late, "sentry.release": "1.2.3" });
  expect(sent?.links[0]?.attributes).toEqual(hidden);
  expect(sent?.events[0]?.attributes).toEqual(hidden);
  // The late values are redacted here too, because the copy writes scrubbed values into the span
  // that both processors share.
  expect(whole.getFinishedSpans()[0]?.attributes).toEqual({ ...attributes, ...late });
});
