/** Keeps a child process from outliving this one, even when this one is killed. */
import { spawn, type ChildProcess } from "node:child_process";

/**
 * The child itself may be too busy to notice, or be another program. So a shell waits for the end of
 * a pipe that only this process holds open, and kills the child then. `ending` is another way to do
 * that, as a command of the shell in which `$1` is the child's number.
 */
export function endWithMain(child: ChildProcess, ending = "kill -9 $1"): void {
  if (child.pid === undefined) return;
  const watcher = spawn("/bin/sh", ["-c", `read -r _; ${ending}`, "sh", String(child.pid)], {
    stdio: ["pipe", "ignore", "ignore"],
    env: {},
    detached: true, // or Ctrl+C in a terminal would end it first
  });
  watcher.on("error", (error) => console.warn("A child process is not watched:", error));
  watcher.unref();
  child.once("exit", () => watcher.kill("SIGKILL")); // its number can go to another process now
}
