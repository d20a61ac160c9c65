/** What the main process does for every helper process that it starts. */
import type { App, HelperProcess } from "../../platform/desktop.ts";

/**
 * Returns environment variables for a helper process. They set up its crash reports, which bear
 * `processTag`, and tell it where the user's data is.
 */
export function helperEnvironment(app: App, processTag: string): Record<string, string> {
  return {
    SENTRY_ENABLED: app.isPackaged ? "1" : "",
    SENTRY_PROCESS: processTag,
    SENTRY_RELEASE: app.version,
    USER_DATA_PATH: app.folders.userData,
  };
}

/**
 * Logs the helper process's standard output, start and fatal errors. The caller must log its
 * standard error and its exit.
 */
export function logHelper(child: HelperProcess, name: string): void {
  const { stdout, stderr } = child;
  stdout?.setEncoding("utf8").on("data", (chunk: string) => {
    process.stdout.write(`[${name}-child] ${chunk}`);
  });
  child.on("spawn", () => {
    const streams = `stdout=${stdout && "pipe"} stderr=${stderr && "pipe"}`;
    console.log(`[${name}-host] child spawned (pid=${child.pid}) ${streams}`);
  });
  child.on("fatalError", ({ type, location }) => {
    console.error(`[${name}-host] utility-process fatal error: ${type} at ${location}`);
  });
}
