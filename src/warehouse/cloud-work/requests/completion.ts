/**
 * Tells the cloud how a request has ended. While the cloud cannot be reached, this is retried,
 * because the work is done and only the message is missing. If the cloud no longer wants the
 * result, that is no error.
 */
import { Schema } from "effect";
import { errorMessageWithCause } from "../../../base/error-cause.ts";
import { retry } from "../../../base/retry.ts";
import {
  isTransientCloudFailure,
  submitFailure,
  submitResult,
  type Verdict,
} from "../connection/product-api.ts";
import { type CloudSession, untilSignedIn } from "../connection/session.ts";
import type { DesktopQueryResultMetadata } from "./records.ts";

export class DesktopRequestCompletionError extends Schema.TaggedError<DesktopRequestCompletionError>()(
  "DesktopRequestCompletionError",
  { message: Schema.String },
) {}

const ATTEMPT_LIMIT_MS = 30_000;
const LIMIT_MS = 600_000;

export function submitDesktopQueryResult(
  session: CloudSession,
  id: string,
  metadata: DesktopQueryResultMetadata,
): Promise<void> {
  return complete(session, id, "submitResult", () => submitResult(session, id, metadata));
}

export function submitDesktopQueryFailure(
  session: CloudSession,
  id: string,
  message: string,
): Promise<void> {
  return complete(session, id, "submitFailure", () => submitFailure(session, id, message));
}

/** Waits while no user is signed in. Rejects at once if another user signs in. */
async function complete(
  session: CloudSession,
  id: string,
  operation: string,
  submit: () => Promise<Verdict>,
): Promise<void> {
  const answer = await retry(submit, {
    isTransient: isTransientCloudFailure,
    attemptLimitMs: ATTEMPT_LIMIT_MS,
    limitMs: LIMIT_MS,
    signal: session.ended,
    ready: untilSignedIn,
    onRetry(error, pauseMs) {
      console.warn(
        `[desktop-zero] ${operation} for ${id} did not reach the cloud, again in ${pauseMs}ms: ${errorMessageWithCause(error)}`,
      );
    },
  });
  handleCompletionAnswer(id, operation, answer);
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
