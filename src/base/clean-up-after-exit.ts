/** Kills child processes and removes folders when this process ends, even if it is killed. */
import { spawn, type ChildProcess } from "node:child_process";

/**
 * Kills the child when this process has ended. The child may be too busy to notice that itself, or
 * may not be our program. `ending` is the shell command that kills it, with its process id in `$1`.
 */
export function killWhenMainEnds(child: ChildProcess, ending = "kill -9 $1"): void {
  if (child.pid === undefined) return;
  const watcher = runAfterMain(ending, String(child.pid));
  // Otherwise the watcher could kill another process that gets the same id later.
  child.once("exit", () => watcher.kill("SIGKILL"));
}

/**
 * Removes the folder when this process has ended. Tries several times, because the browser and
 * others can still write there for a moment, which would create the folder again.
 */
export function removeWhenMainEnds(folder: string): void {
  runAfterMain('for _ in 1 2 3 4 5; do rm -rf "$1"; sleep 1; [ -e "$1" ] || exit; done', folder);
}

/**
 * Runs a shell command when this process has ended. The shell waits until a pipe closes that only
 * this process holds open.
 */
function runAfterMain(command: string, argument: string): ChildProcess {
  const watcher = spawn("/bin/sh", ["-c", `read -r _; ${command}`, "sh", argument], {
    stdio: ["pipe", "ignore", "ignore"],
    env: {},
    detached: true, // so that Ctrl+C in a terminal does not end this shell
  });
  watcher.on("error", (error) => console.warn("Something may outlast this process:", error));
  watcher.unref();
  return watcher;
}
