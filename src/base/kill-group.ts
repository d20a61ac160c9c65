/** Ends a process that was started as `detached`, with all that it has started itself. */
import type { ChildProcess } from "node:child_process";

export function killGroup({ pid }: Pick<ChildProcess, "pid">): void {
  try {
    if (pid !== undefined) process.kill(-pid, "SIGKILL");
  } catch {
    // Nobody is left in it.
  }
}
