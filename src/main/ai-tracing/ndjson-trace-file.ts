/**
 * Writes ended spans to a file, one JSON record per line, so that developers can read what a model
 * was asked.
 */
import { appendFileSync, mkdirSync } from "node:fs";
import { dirname, isAbsolute, resolve } from "node:path";
import type { ReadableSpan, SpanProcessor } from "@opentelemetry/sdk-trace-node";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { isInsideDirectory } from "../../base/inside-directory.ts";

/** Relative to the folder in which the application was started. */
export const AI_TRACE_DIRECTORY = "logs/local-agent-traces";

/**
 * Thrown by the constructor of NdjsonFileSpanProcessor before any folder is made. The message
 * leaves out the rejected path.
 */
export class InvalidNdjsonTraceFilePathError extends Error {
  override readonly name = "InvalidNdjsonTraceFilePathError";

  constructor() {
    super("Invalid NDJSON trace file path");
  }
}

export class NdjsonFileSpanProcessor implements SpanProcessor {
  readonly file: string;
  readonly #hasFolder: boolean;

  /**
   * An unusable path throws here, whereas a folder that cannot be created is only logged.
   */
  constructor(path: string, folder = AI_TRACE_DIRECTORY) {
    this.file = resolveNdjsonTracePath(path, folder);
    this.#hasFolder = this.#attempt("mkdir", () => {
      mkdirSync(dirname(this.file), { recursive: true });
    });
  }

  onStart(): void {}

  onEnd(span: ReadableSpan): void {
    // Without its folder the processor stays silent, so one failed mkdir gives one message and not
    // another for each span.
    if (!this.#hasFolder) return;
    // The record is built inside the callback, so a value that JSON.stringify rejects is logged
    // like a full disk and does not reach the code that ended the span.
    this.#attempt("append", () => appendFileSync(this.file, `${JSON.stringify(lineOf(span))}\n`));
  }

  /**
   * Nothing is buffered: appendFileSync has finished before onEnd returns.
   */
  async forceFlush(): Promise<void> {}
  async shutdown(): Promise<void> {}

  #attempt(step: "mkdir" | "append", run: () => void): boolean {
    try {
      run();
      return true;
    } catch (error) {
      const message = errorMessageWithCause(error);
      console.error(`[NdjsonFileSpanProcessor] ${step} failed`, { path: this.file, message });
      return false;
    }
  }
}

/** Throws unless the path leads to a file inside the folder. */
function resolveNdjsonTracePath(path: string, folder: string): string {
  const file = resolve(folder, path);
  // An absolute path makes resolve ignore the folder, and an empty one yields the folder itself. A
  // path such as "../x" is caught by the last check.
  if (path.trim() === "" || isAbsolute(path) || !isInsideDirectory(file, folder)) {
    throw new InvalidNdjsonTraceFilePathError();
  }
  return file;
}

/**
 * Times come as pairs of seconds and nanoseconds: a duration of [1, 500000000] becomes 1500 ms.
 */
function lineOf(span: ReadableSpan) {
  const { traceId, spanId } = span.spanContext();
  const [startSeconds, startNanos] = span.startTime;
  const [seconds, nanos] = span.duration;
  return {
    name: span.name,
    traceId,
    spanId,
    parentSpanId: span.parentSpanContext?.spanId,
    startTimeUnixNano: startSeconds * 1e9 + startNanos,
    durationMs: seconds * 1e3 + nanos / 1e6,
    status: span.status,
    attributes: span.attributes,
  };
}
