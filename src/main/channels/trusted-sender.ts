/** Protects channels that only the main window may use, while it shows a page of the product. */
import { isAppHostUrl } from "../../contract/web-origins.ts";
import type { Sender } from "../../platform/desktop.ts";
import type { ShellState } from "../shell-state.ts";

export function isTrustedSender(shell: ShellState, sender: Sender): boolean {
  return (
    sender.page === shell.mainWindow?.page &&
    isAppHostUrl(senderUrl(sender), shell.settings.isPackaged)
  );
}

/** Returns the address of the sending frame, or of its page if the frame is already gone. */
export function senderUrl({ frame, page }: Sender): string {
  return frame?.url ?? page.url;
}
