/*
 * Follows the state of updates and measures how long a call over the port takes. One Effect
 * program takes the port, connects a client, times a series of calls and then listens to the
 * update stream, writing into elements that are already on the page. The buttons do not use the
 * port: they call the desktop API directly.
 */
import { Duration, Effect, Stream } from "effect";
import { errorMessage } from "../../../src/base/error-cause.ts";
import type { DesktopUpdateState } from "../../../src/contract/desktop-contract/updates.ts";
import {
  connectToDesktopRpc,
  takeRpcPort,
} from "../../../src/main/rpc-port/testing/page-client.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, panel } from "./elements.ts";

/** How many calls the average time is measured from. The first calls are slower. */
const CALLS = 50;

/** Shows the state of updates, which arrives over a message port that belongs to this document. */
export function portPanel(desktop: DesktopApi): HTMLElement {
  const update = element("dd", { id: "update-state" }, "…");
  const speed = element("dd", { id: "port-speed" }, "…");
  const check = element(
    "button",
    { onclick: () => void desktop.checkForUpdates() },
    "Check for updates",
  );
  const install = element(
    "button",
    { hidden: true, onclick: () => void desktop.installUpdate() },
    "Install now",
  );
  const retry = element(
    "button",
    { hidden: true, onclick: () => void desktop.retryUpdate() },
    "Try again",
  );

  const watch = Effect.gen(function* () {
    const port = yield* Effect.promise(() => takeRpcPort(desktop));
    const client = yield* connectToDesktopRpc(port);
    const { capabilities } = yield* client.GetBridgeMeta();
    // `repeatN` counts the runs after the first, so 49 repeats make 50 calls, one after another. A
    // total of 100 ms gives "2.0" for a call.
    const [time] = yield* Effect.timed(Effect.repeatN(client.GetInfo(), CALLS - 1));
    const callMs = (Duration.toMillis(time) / CALLS).toFixed(1);
    speed.textContent = `${capabilities.length} operations, ${callMs} ms for a call`;
    // This waits for as long as the stream stays open, so nothing placed after it would run before
    // the stream ends.
    yield* Stream.runForEach(client.WatchUpdateState(), (state) =>
      Effect.sync(() => {
        update.textContent = describe(state);
        // Each button is visible only in the one state that it can act on.
        install.hidden = state.status !== "downloaded";
        retry.hidden = state.status !== "error";
      }),
    );
  });
  // The scope keeps the connection open while the program runs and releases it at the end. A
  // failure in any step lands here and replaces the update state.
  Effect.runPromise(Effect.scoped(watch)).catch((error: unknown) => {
    update.textContent = errorMessage(error);
  });

  return panel(
    "Live from the desktop",
    "Over a message port that belongs to this page alone.",
    element("dl", {}, element("dt", {}, "Updates"), update, element("dt", {}, "Port"), speed),
    check,
    install,
    retry,
  );
}

function describe(state: DesktopUpdateState): string {
  switch (state.status) {
    case "idle":
      return state.checkedAt === null
        ? "Not checked yet"
        : `Up to date (checked at ${new Date(state.checkedAt).toLocaleTimeString()})`;
    case "checking":
      return "Looking for a new version …";
    case "available":
      return `Version ${state.version} is available`;
    case "downloading":
      // Missing progress counts as 0, and 41.6 is shown as 42 %.
      return `Downloading version ${state.version} … ${Math.round(state.progressPercent ?? 0)} %`;
    case "downloaded":
      return `Version ${state.version} is ready to install`;
    case "installing":
      return `Installing version ${state.version} …`;
    case "error":
      return state.message;
  }
}
