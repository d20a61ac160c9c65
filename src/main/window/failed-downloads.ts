/**
 * Tells the user about failed downloads. Otherwise they would look for a file that is not there.
 */
import type { AppWindow, Dialogs, FailedDownload } from "../../platform/desktop.ts";

/** Never rejects. */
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
  await dialogs.ask(question).catch(() => {}); // fails if the window closes
}
