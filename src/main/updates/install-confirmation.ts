/** Asks the user before the installation of an update interrupts an agent's answer. */
import type { ShellState } from "../shell-state.ts";
import { FLUSH_MS } from "../shut-down.ts";

const BUTTONS = ["Keep working", "Install update"];

/** Returns false if the user wants to keep working. Asks only while an answer streams. */
export async function prepareInstallRestart(shell: ShellState): Promise<boolean> {
  const agentServer = shell.services.agentServer.loaded;
  if (agentServer === undefined || agentServer.countStreamingTurns() === 0) return true;
  if (!(await confirmInterrupt(shell))) return false;
  await agentServer.flushStreamingTurns(FLUSH_MS).catch((error: unknown) => {
    console.warn("[updater] failed to flush active agent work", error);
  });
  return true;
}

async function confirmInterrupt({ desktop, mainWindow }: ShellState): Promise<boolean> {
  const button = await desktop.dialogs.ask({
    ...(mainWindow !== undefined && !mainWindow.isClosed && { over: mainWindow }),
    message: "Agent work is still running",
    detail:
      "Keep working and update after the response finishes. Installing now interrupts the response. Kelto saves the progress made so far before restarting.",
    buttons: BUTTONS,
    default: 0,
    cancel: 0,
  });
  return BUTTONS[button] === "Install update";
}
