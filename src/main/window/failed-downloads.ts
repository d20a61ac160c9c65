/** Tells of downloads that failed: the person has chosen a place for the file, and would not find it there. */
import type { AppWindow, Dialogs, FailedDownload } from "../../platform/desktop.ts";

/** Never fails. */
export async function showFailedDownloads(
  dialogs: Dialogs,
  window: AppWindow,
  failures: readonly FailedDownload[],
): Promise<void> {
  const question = {
    over: window,
    message: "The download has failed",
    detail: failures.map(({ file, reason }) => `${file}: ${reason}`).join("\n"),
    buttons: ["OK"],
    default: 0,
    cancel: 0,
  };
  await dialogs.ask(question).catch(() => {}); // the window has gone
}
