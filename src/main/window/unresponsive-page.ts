/** Asks the user what to do when the page hangs, because a hanging window cannot be closed. */
import type { Dialogs, AppWindow } from "../../platform/desktop.ts";

const RELOAD = 1;
const QUESTION = {
  message: "Kelto is not responding",
  detail: "You can wait, or reload the page. Reloading loses unsaved work.",
  buttons: ["Wait", "Reload"],
  default: 0,
  cancel: 0,
};

export function askAboutUnresponsivePage(dialogs: Dialogs, window: AppWindow): void {
  window.page.on("unresponsive", async ({ isOver }) => {
    console.warn("[renderer] the page does not answer");
    const question = { over: window, ...QUESTION, isOver };
    const answer = await dialogs.ask(question).catch(() => QUESTION.cancel); // the window has gone
    if (answer === RELOAD) window.page.endProcess(); // the page is loaded again, as after a crash
  });
}
