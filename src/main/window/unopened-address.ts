/** Says that the system's browser did not open, which otherwise looks as if a click did nothing. */
import type { ShellState } from "../shell-state.ts";

/** Those that are being told: a page can ask again and again. */
const told = new WeakSet<ShellState>();

/** Never fails. */
export async function showUnopenedAddress(shell: ShellState, url: string): Promise<void> {
  const { desktop, mainWindow } = shell;
  if (mainWindow === undefined || told.has(shell)) return;
  told.add(shell);
  const question = {
    over: mainWindow,
    message: "Your web browser could not be opened",
    detail: `Kelto opens this page in your default browser. Choose a default browser in the system settings, or copy this address into a browser:\n\n${url}`,
    buttons: ["OK"],
    default: 0,
    cancel: 0,
  };
  await desktop.dialogs.ask(question).catch(() => {}); // the window has gone
  told.delete(shell);
}
