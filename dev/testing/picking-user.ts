/**
 * Picks files in a started application. It believes that it has a display, finds a picker command that
 * answers what the test says, and its browser, which shows nothing, takes files for the page's own inputs.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { openDevTools, writeTestBrowser } from "./test-browser.ts";

export interface PickingUser {
  readonly env: Readonly<Record<string, string>>;
  /** The folder that `env` puts at the head of the PATH. */
  readonly commands: string;
  /** What the next pickers of the system answer; null cancels them. */
  pick(path: string | null): void;
  /** Puts a file into an input of the page that is shown. */
  putInto(selector: string, path: string): Promise<void>;
}

export function createPickingUser(home: string, browserFlags = ""): PickingUser {
  const folder = join(home, "commands");
  mkdirSync(folder);
  const answer = join(folder, "answer");
  const picker = `#!/bin/sh\nexec cat "${answer}" 2> /dev/null\n`;
  writeFileSync(join(folder, "zenity"), picker, { mode: 0o755 });
  return {
    env: {
      DISPLAY: "none",
      KELTO_BROWSER: writeTestBrowser(folder, `--headless ${browserFlags}`),
      PATH: `${folder}${delimiter}${process.env["PATH"]}`,
    },
    commands: folder,
    pick: (path) => writeFileSync(answer, path ?? ""),
    async putInto(selector, path) {
      using devTools = await openDevTools(home, "http://localhost:");
      const { root } = (await devTools.send("DOM.getDocument"))!;
      const { nodeId } = (await devTools.send("DOM.querySelector", {
        nodeId: root.nodeId,
        selector,
      }))!;
      await devTools.send("DOM.setFileInputFiles", { nodeId, files: [path] });
    },
  };
}
