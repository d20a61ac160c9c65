/** Before the application ends, the turns that still stream are saved as interrupted. They are not aborted. */
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { within } from "../../base/time-limit.ts";
import type { ActiveStreamOperation } from "../runtimes/records.ts";
import { saveEndOfTurn } from "../cloud/cloud-saves.ts";
import { INTERRUPTED_BY_QUIT } from "../turn/failures.ts";
import { saveInTurn } from "../turn/finish.ts";

/** So long the last saves may hold up a quit. */
export const LAST_SAVE_MS = 3_000;

export interface FlushOptions {
  readonly timeoutMs?: number;
}

/** Never fails. A save that takes too long goes on, but nobody waits for it. */
export async function flushActiveOperations(
  operations: readonly ActiveStreamOperation[],
  { timeoutMs = LAST_SAVE_MS }: FlushOptions = {},
): Promise<void> {
  if (operations.length === 0) return;
  console.log(`[LocalAgentServer] Flushing ${operations.length} active stream(s) before quit`);
  await Promise.all(
    operations.map((operation) =>
      within(timeoutMs, saveAsInterrupted(operation)).catch((error: unknown) => {
        const message = errorMessageWithCause(error);
        console.warn("[LocalAgentServer] Flush of active stream failed (non-fatal):", message);
      }),
    ),
  );
}

async function saveAsInterrupted(operation: ActiveStreamOperation): Promise<void> {
  operation.beginTerminalSave();
  await saveInTurn(operation, () =>
    saveEndOfTurn(operation.context, INTERRUPTED_BY_QUIT, operation.getCapturedMessages()),
  );
}
