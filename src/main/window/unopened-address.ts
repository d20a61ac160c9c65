/**
 * Tells the user that the system's browser did not open. Otherwise a click would seem to do
 * nothing.
 */
import type { ShellState } from "../shell-state.ts";

/** Has the application's state while the message is shown, so that a page opens only one dialog. */
const shellsWithMessage = new WeakSet<ShellState>();

/** Never rejects. */
export async function showUnopenedAddress(shell: ShellState, url: string): Promise<void> {
  const { desktop, mainWindow } = shell;
  if (mainWindow === undefined || shellsWithMessage.has(shell)) return;
  shellsWithMessage.add(shell);
  const question = {
    over: mainWindow,
    message: "Your web browser could not be opened",
    detail: `Kelto opens this page in your default browser. Choose a default browser in the system settings, or copy this address into a browser:\n\n${url}`,
    buttons: ["OK"],
    default: 0,
    cancel: 0,
  };
  await desktop.dialogs.ask(question).catch(() => {}); // fails if the window closes
  shellsWithMessage.delete(shell);
}
