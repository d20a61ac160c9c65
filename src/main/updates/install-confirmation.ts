/** Keeps an installation from interrupting the agent's answers against the user's will. */
import { Effect } from "effect";
import type { ShellState } from "../shell-state.ts";
import { DesktopUpdaterError } from "./updater-error-message.ts";

/** So long the agent server may take to save one answer. */
const FLUSH_MS = 3_000;

const BUTTONS = ["Keep working", "Install update"];

/** Gives false when the user wants to keep working. Asks only while an answer streams. */
export const prepareInstallRestart = Effect.fn("desktop.update.prepareRestart")(function* (
  shell: ShellState,
) {
  const agentServer = shell.services.agentServer.loaded;
  if (agentServer === undefined || agentServer.countStreamingTurns() === 0) return true;
  if (!(yield* confirmInterrupt(shell))) return false;
  yield* Effect.tryPromise(() => agentServer.flushStreamingTurns(FLUSH_MS)).pipe(
    Effect.catchAll(({ error }) =>
      Effect.logWarning("[updater] failed to flush active agent work", error),
    ),
    Effect.withSpan("desktop.update.flushActiveStreams"),
  );
  return true;
});

const confirmInterrupt = Effect.fn("desktop.update.confirmInterrupt")(
  ({ desktop, mainWindow }: ShellState) =>
    Effect.tryPromise({
      try: () =>
        desktop.dialogs.ask({
          ...(mainWindow !== undefined && !mainWindow.isClosed && { over: mainWindow }),
          message: "Agent work is still running",
          detail:
            "Keep working and update after the response finishes. Installing now interrupts the response. Kelto saves the progress made so far before restarting.",
          buttons: BUTTONS,
          default: 0,
          cancel: 0,
        }),
      catch: DesktopUpdaterError.from,
    }).pipe(Effect.map((button) => BUTTONS[button] === "Install update")),
);
