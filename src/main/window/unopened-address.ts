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
    message: "No browser could be opened",
    detail: `Kelto needs the browser of this computer for this page, sign-ins included. Choose one in the system's settings, or open the address yourself:\n\n${url}`,
    buttons: ["OK"],
    default: 0,
    cancel: 0,
  };
  await desktop.dialogs.ask(question).catch(() => {}); // the window has gone
  told.delete(shell);
}
