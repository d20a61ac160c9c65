/** Starts the updated AppImage as soon as the old version has exited. */
import { spawn } from "node:child_process";

/**
 * Paths and arguments are passed as parameters of the script, so the shell does not interpret them.
 */
const SCRIPT = `parent=$1; image=$2; shift 2
while kill -0 "$parent" 2>/dev/null; do sleep 0.1; done
exec "$image" "$@"`;

export function relaunchAppImageAfterExit(launch: {
  readonly appImagePath: string;
  readonly parentPid: number;
  readonly args: readonly string[];
  readonly env: NodeJS.ProcessEnv;
}): void {
  const { appImagePath, parentPid, args, env } = launch;
  const name = "kelto-appimage-relauncher";
  spawn("/bin/sh", ["-c", SCRIPT, name, String(parentPid), appImagePath, ...args], {
    detached: true,
    stdio: "ignore",
    env,
  })
    .on("error", (error) => console.error("[updater] The new version is not started:", error))
    .unref();
}
