/**
 * The steps in which an application ends: "quitRequested" is raised, the windows close, "quitting"
 * is raised, the process exits. The application can cancel either event, and quit again later.
 */
import type { AppEvents } from "./desktop.ts";
import type { Listeners } from "./listeners.ts";

export interface QuitOrder {
  readonly quit: () => void;
  readonly reportAllWindowsClosed: () => void;
}

export function createQuitOrder(
  events: Listeners<AppEvents>,
  steps: { readonly closeWindows: () => Promise<unknown>; readonly end: () => void },
): QuitOrder {
  let isQuitting = false;
  return {
    quit() {
      if (isQuitting) return;
      isQuitting = true; // a listener may call `quit` too
      isQuitting = !events.emitCancelable("quitRequested", {});
      if (!isQuitting) return;
      void steps.closeWindows().finally(() => {
        isQuitting = !events.emitCancelable("quitting", {});
        if (isQuitting) steps.end();
      });
    },
    reportAllWindowsClosed() {
      if (!isQuitting) events.emit("allWindowsClosed", {});
    },
  };
}
