/** What the main process does alike for each helper process that it starts. */
import type { App, HelperProcess } from "../../platform/desktop.ts";

/** The variables from which a helper sets up its crash reports, under `processTag`, and finds the user's data. */
export function helperEnvironment(app: App, processTag: string): Record<string, string> {
  return {
    SENTRY_ENABLED: app.isPackaged ? "1" : "",
    SENTRY_PROCESS: processTag,
    SENTRY_RELEASE: app.version,
    USER_DATA_PATH: app.folders.userData,
  };
}

/** Logs its standard output, its start and a fatal error. Standard error and the exit are left to the host. */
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
