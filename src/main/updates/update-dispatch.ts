/**
 * How an event reaches everyone: the new state is stored and shown in the window in one step, then
 * published and reported, and then the updater does what the event asks for.
 */
import { Effect } from "effect";
import type { DesktopUpdateState } from "../../contract/desktop-contract/updates.ts";
import {
  type DesktopUpdateCommand,
  type DesktopUpdateEvent,
  reduceDesktopUpdate,
} from "./update-state.ts";

/** The updater service as dispatching sees it. */
export interface DesktopUpdateHost {
  readonly getState: () => DesktopUpdateState;
  readonly setState: (state: DesktopUpdateState) => void;
  /** Shows the state in the window. */
  readonly broadcastState: (state: DesktopUpdateState) => void;
  /** Publishes the state for those who watch it. */
  readonly mirrorState: (state: DesktopUpdateState) => Effect.Effect<unknown, unknown>;
  readonly recordPhase: (
    event: DesktopUpdateEvent,
    previous: DesktopUpdateState,
    next: DesktopUpdateState,
  ) => void;
  readonly runCommand: (
    command: DesktopUpdateCommand,
  ) => Effect.Effect<unknown, { readonly message: string }>;
  readonly logError: (error: { readonly message: string }) => void;
}

/** Gives the state after the event and its command. A failed command shows in that state. */
export const dispatchDesktopUpdateEventWithHub = Effect.fn(
  "desktop.update.dispatchDesktopUpdateEventWithHub",
)(function* (host: DesktopUpdateHost, event: DesktopUpdateEvent) {
  const command = yield* applyAndReport(host, event);
  yield* Effect.catchAll(host.runCommand(command), (error) => {
    host.logError(error);
    return mirrorDesktopUpdateFailure(host, error.message);
  });
  return host.getState();
});

export const mirrorDesktopUpdateFailure = Effect.fn("desktop.update.mirrorDesktopUpdateFailure")(
  function* (host: DesktopUpdateHost, message: string) {
    yield* applyAndReport(host, { type: "operationFailed", message });
    return host.getState();
  },
);

function applyAndReport(host: DesktopUpdateHost, event: DesktopUpdateEvent) {
  return Effect.gen(function* () {
    const previous = host.getState();
    const command = applyDesktopUpdateEvent(host, event);
    const next = host.getState();
    if (next !== previous) {
      yield* mirrorDesktopUpdateState(host, next);
      yield* Effect.try(() => host.recordPhase(event, previous, next)).pipe(
        Effect.catchAll(({ error }) =>
          Effect.logWarning("Desktop update phase telemetry failed", error),
        ),
      );
    }
    return command;
  });
}

function applyDesktopUpdateEvent(
  host: DesktopUpdateHost,
  event: DesktopUpdateEvent,
): DesktopUpdateCommand {
  const previous = host.getState();
  const { state, command } = reduceDesktopUpdate(previous, event);
  if (state !== previous) {
    host.setState(state);
    host.broadcastState(state);
  }
  return command;
}

const mirrorDesktopUpdateState = Effect.fn("desktop.update.mirrorDesktopUpdateState")(
  (host: DesktopUpdateHost, state: DesktopUpdateState) =>
    Effect.catchAll(host.mirrorState(state), (error) =>
      Effect.logWarning("Desktop update hub mirror failed", error),
    ),
);
