/** Tells the cloud how a request has ended. That it no longer wants to know is no error. */
import { Schema } from "effect";
import { submitFailure, submitResult, type Verdict } from "../cloud/product-api.ts";
import type { DesktopQueryResultMetadata } from "./records.ts";

export class DesktopRequestCompletionError extends Schema.TaggedError<DesktopRequestCompletionError>()(
  "DesktopRequestCompletionError",
  { message: Schema.String },
) {}

export async function submitDesktopQueryResult(id: string, metadata: DesktopQueryResultMetadata) {
  handleCompletionAnswer(id, "submitResult", await submitResult(id, metadata));
}

export async function submitDesktopQueryFailure(id: string, message: string) {
  handleCompletionAnswer(id, "submitFailure", await submitFailure(id, message));
}

function handleCompletionAnswer(id: string, operation: string, answer: Verdict): void {
  if (answer.isAccepted && !answer.isIgnored) return;
  const message = answer.message ?? `${operation} ${answer.isAccepted ? "ignored" : "failed"}`;
  if (!answer.isAccepted && answer.code !== "REQUEST_NOT_COMPLETABLE") {
    throw new DesktopRequestCompletionError({ message });
  }
  console.info(
    `[desktop-zero] Request ${id} no longer completable during ${operation}: ${message}`,
  );
}
