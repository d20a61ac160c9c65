/**
 * Kills a process that was started as `detached`, together with all processes that it has started.
 */
import type { ChildProcess } from "node:child_process";

export function killGroup({ pid }: Pick<ChildProcess, "pid">): void {
  try {
    if (pid !== undefined) process.kill(-pid, "SIGKILL");
  } catch {
    // The process group has already ended.
  }
}
