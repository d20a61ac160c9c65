/**
 * Shows notifications of the system. A click brings the window to the front, and tells its page
 * which address to open.
 */
import { DesktopEventChannels } from "../../contract/desktop-contract/channels.ts";
import type { DesktopNotificationSchema } from "../../contract/desktop-contract/sign-in.ts";
import type { ShellState } from "../shell-state.ts";

export function showDesktopNotification(
  shell: ShellState,
  { title, body, actionUrl }: typeof DesktopNotificationSchema.Type,
): void {
  const onClick = () => {
    const { mainWindow } = shell; // can have been opened after the notification
    if (mainWindow === undefined) return;
    mainWindow.restoreAndFocus();
    if (actionUrl !== null) {
      mainWindow.page.send(DesktopEventChannels.notificationClicked, actionUrl);
    }
  };
  shell.desktop.showNotification({ title, body: body ?? "", onClick });
}
