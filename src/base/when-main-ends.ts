/** Lets what belongs to this process end with it, even when it is killed: child processes and folders. */
import { spawn, type ChildProcess } from "node:child_process";

/**
 * The child itself may be too busy to notice, or be another program. `ending` is another way to kill it, as
 * a command of the shell in which `$1` is the child's number.
 */
export function killWhenMainEnds(child: ChildProcess, ending = "kill -9 $1"): void {
  if (child.pid === undefined) return;
  const watcher = runAfterMain(ending, String(child.pid));
  child.once("exit", () => watcher.kill("SIGKILL")); // its number can go to another process now
}

/** The browser and others can still write there for a moment, and would make the folder anew. */
export function removeWhenMainEnds(folder: string): void {
  runAfterMain('for _ in 1 2 3 4 5; do rm -rf "$1"; sleep 1; [ -e "$1" ] || exit; done', folder);
}

/** A shell waits for the end of a pipe that only this process holds open. */
function runAfterMain(command: string, argument: string): ChildProcess {
  const watcher = spawn("/bin/sh", ["-c", `read -r _; ${command}`, "sh", argument], {
    stdio: ["pipe", "ignore", "ignore"],
    env: {},
    detached: true, // or Ctrl+C in a terminal would end it first
  });
  watcher.on("error", (error) => console.warn("Something may outlast this process:", error));
  watcher.unref();
  return watcher;
}
