/** Uploads the result of a scan. The address's query is a credential, so no failure repeats it. */
import { Schema } from "effect";
import { isPassingStatus, repeatStep } from "../../base/repeat-step.ts";
import { isUploadAddress, shownAnswer } from "../upload-address.ts";
import { formatErrorCauseChain } from "./cause-chain.ts";

/**
 * Both limits go to `repeatStep` in milliseconds, 120 and 300 seconds.
 */
const TRY_MS = 120_000;
const LIMIT_MS = 300_000;

export class S3UploadError extends Schema.TaggedError<S3UploadError>()("S3UploadError", {
  message: Schema.String,
  status: Schema.optional(Schema.Number),
  cause: Schema.optional(Schema.Unknown),
}) {}

export async function uploadJsonToPresignedUrl(address: string, label: string, json: string) {
  const failed = `S3 upload failed for ${label}`;
  // Checked outside `repeatStep`, so a malformed address fails at once and no request is sent.
  if (!isUploadAddress(address)) {
    throw new S3UploadError({ message: `${failed}: the upload address is not a valid URL` });
  }
  const put = async (signal: AbortSignal) => {
    const response = await fetch(address, {
      method: "PUT",
      redirect: "manual", // it could lead where the address itself may not
      headers: { "Content-Type": "application/json" },
      body: json,
      signal,
    }).catch((cause: unknown) => {
      // Without a `status`, this error counts as a broken connection in `isPassing`.
      const message = `${failed} to host ${new URL(address).host}: ${formatErrorCauseChain(cause)}`;
      throw new S3UploadError({ message, cause });
    });
    // Read before the status is checked, so the body is consumed after a success too. If it breaks
    // off, the status still decides the outcome.
    const body = await response.text().catch(() => "Unknown error");
    if (response.ok) return;
    const { status } = response;
    // A redirect ends here too, because it is not followed and its status is not `ok`. The
    // `status` field lets `isPassing` tell a passing refusal from a final one.
    throw new S3UploadError({
      message: `${failed} (${status}): ${shownAnswer(body, address)}`,
      status,
    });
  };
  await repeatStep(put, { isPassing, tryMs: TRY_MS, limitMs: LIMIT_MS });
}

/** Without a status, the connection broke. */
const isPassing = (error: unknown) =>
  error instanceof S3UploadError && (error.status === undefined || isPassingStatus(error.status));
