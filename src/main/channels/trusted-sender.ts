/** Some channels only the main window may use, and only while it shows a page of the product. */
import { isAppHostUrl } from "../../contract/web-origins.ts";
import type { Sender } from "../../platform/desktop.ts";
import type { ShellState } from "../shell-state.ts";

export function isTrustedSender(shell: ShellState, sender: Sender): boolean {
  return (
    sender.page === shell.mainWindow?.page &&
    isAppHostUrl(senderUrl(sender), shell.settings.isPackaged)
  );
}

/** The frame can be gone already; then its page counts. */
export function senderUrl({ frame, page }: Sender): string {
  return frame?.url ?? page.url;
}
