/**
 * The order in which an application ends: the quit is requested, the windows close, the application
 * is quitting, it ends. At the first and the third step it may hold the quit and ask again later.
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
      isQuitting = true; // a listener may ask again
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
