/**
 * Plays a user who picks files in a running application. The application believes that it has a
 * display. Its file picker is a command that returns the path that the test has chosen. Its browser
 * shows no window, and gets files for the page's own inputs through DevTools.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { openDevTools, writeTestBrowser } from "./test-browser.ts";

export interface PickingUser {
  readonly env: Readonly<Record<string, string>>;
  /** The folder that `env` puts first on the PATH. */
  readonly commands: string;
  /** Sets the path that the system's file picker returns from now on. `null` cancels the picker. */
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
