import { mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import {
  buildLinuxDevProtocolDesktopEntry,
  registerLinuxDevProtocolHandler,
} from "./url-scheme.ts";

const home = mkdtempSync(join(tmpdir(), "kelto-scheme-"));
afterAll(() => rmSync(home, { recursive: true }));

const HANDLER = {
  scheme: "halvex-dev-a",
  executable: "/usr/bin/node",
  entryScript: "/a b/main.js",
};

it.runIf(process.platform === "linux")(
  "registers a checkout's start script for links with the URL scheme of that checkout",
  async () => {
    vi.stubEnv("HOME", home);
    vi.stubEnv("XDG_CONFIG_HOME", "");
    const applicationsFolder = join(home, ".local/share/applications");
    const { desktopFilePath } = await registerLinuxDevProtocolHandler({
      ...HANDLER,
      applicationsFolder,
    });
    expect(readFileSync(desktopFilePath, "utf8")).toContain(
      `\nExec=/usr/bin/node "/a b/main.js" %u\n`,
    );
    expect(statSync(desktopFilePath).mode & 0o777).toBe(0o644);
    expect(readFileSync(join(home, ".config/mimeapps.list"), "utf8")).toContain(
      "x-scheme-handler/halvex-dev-a=kelto-halvex-dev-a.desktop",
    );
  },
);

it("refuses values that are invalid in a desktop entry", () => {
  for (const [change, message] of [
    [{ scheme: "Halvex" }, "invalid desktop protocol: Halvex"],
    [{ executable: "node" }, "desktop protocol executable and entry paths must be absolute"],
    [{ entryScript: "/a\nExec=x" }, "desktop protocol command contains control characters"],
  ] as const) {
    expect(() => buildLinuxDevProtocolDesktopEntry({ ...HANDLER, ...change })).toThrow(message);
  }
});
