/**
 * OpenCode stops a command by a signal to its process group. But `timeout 600 npm test` runs in a group
 * of its own, and would go on. With `stopWholeCommands`, the signal goes to the command's session too.
 */
import { spawnSync } from "node:child_process";

const kill = process.kill.bind(process);

export function stopWholeCommands(): void {
  Object.assign(process, { kill: killSession });
}

function killSession(pid: number, signal: NodeJS.Signals | number = "SIGTERM"): true {
  kill(pid, signal);
  // The `pkill` of macOS cannot do this, but macOS has no `timeout` either.
  if (pid < 0) spawnSync("pkill", [`-${signal}`, "-s", `${-pid}`]);
  return true;
}
