/**
 * Picks files in a started application. It believes that it has a display, finds a picker command that
 * answers what the test says, and its browser, which shows nothing, takes files for the page's own inputs.
 */
import { chmodSync, globSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import { findBrowser } from "../../src/platform/chromium/find-browser.mjs";

export interface PickingUser {
  readonly env: Readonly<Record<string, string>>;
  /** What the next pickers of the system answer; null cancels them. */
  pick(path: string | null): void;
  /** Puts a file into an input of the page that is shown. */
  putInto(selector: string, path: string): Promise<void>;
}

export function createPickingUser(home: string): PickingUser {
  const folder = join(home, "commands");
  mkdirSync(folder);
  const install = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
    return join(folder, name);
  };
  const answer = join(folder, "answer");
  install("zenity", `exec cat "${answer}" 2> /dev/null`);
  const browser = install(
    "browser",
    `exec "${findBrowser()}" --headless --remote-debugging-port=0 "$@"`,
  );
  return {
    env: {
      DISPLAY: "none",
      KELTO_BROWSER: browser,
      PATH: `${folder}${delimiter}${process.env["PATH"]}`,
    },
    pick: (path) => writeFileSync(answer, path ?? ""),
    async putInto(selector, path) {
      const [portFile] = globSync(join(home, ".config/*/browser/DevToolsActivePort"));
      const [port] = readFileSync(portFile!, "utf8").split("\n");
      const listed = await fetch(`http://127.0.0.1:${port}/json/list`);
      const targets = (await listed.json()) as { url: string; webSocketDebuggerUrl: string }[];
      const page = targets.find(({ url }) => url.startsWith("http://localhost:"));
      const devTools = await connect(page!.webSocketDebuggerUrl);
      const { root } = await devTools.ask("DOM.getDocument", {});
      const { nodeId } = await devTools.ask("DOM.querySelector", { nodeId: root.nodeId, selector });
      await devTools.ask("DOM.setFileInputFiles", { nodeId, files: [path] });
      devTools.close();
    },
  };
}

async function connect(address: string) {
  const socket = new WebSocket(address);
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  let lastId = 0;
  return {
    close: () => socket.close(),
    ask<Method extends keyof ProtocolMapping.Commands>(
      method: Method,
      params: ProtocolMapping.Commands[Method]["paramsType"][0],
    ) {
      const id = ++lastId;
      return new Promise<ProtocolMapping.Commands[Method]["returnType"]>((resolve) => {
        socket.addEventListener("message", ({ data }) => {
          const answer = JSON.parse(String(data)) as { id?: number; result: never };
          if (answer.id === id) resolve(answer.result);
        });
        socket.send(JSON.stringify({ id, method, params }));
      });
    },
  };
}
