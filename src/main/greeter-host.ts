/**
 * Takes the place of the warehouse host until that is built, so that every start shows a helper process
 * that starts, answers and ends with the application.
 */
import { join } from "node:path";
import type { Desktop, HelperProcess } from "../platform/desktop.ts";
import type { HelperHost } from "./services.ts";

export function createGreeterHost(desktop: Desktop, mainScripts: string): HelperHost {
  let helper: HelperProcess | undefined;
  return {
    async start() {
      helper = desktop.startHelper({
        script: join(mainScripts, "greeter.js"),
        serviceName: "Kelto Greeter",
        env: {},
      });
      helper.on("message", (answer) => {
        console.log("[warehouse-host] not built yet; the helper in its place says:", answer);
      });
      helper.postMessage(desktop.app.name);
    },
    async dispose() {
      helper?.kill();
    },
  };
}
