/** Starts an AppImage again once the application has ended and the new image stands in its place. */
import { spawn } from "node:child_process";

/** The paths and arguments travel as arguments, so no character of them means anything to the shell. */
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
