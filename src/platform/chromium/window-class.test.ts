import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { installWindowEntry } from "./window-class.ts";

it("gives the window classes of Wayland and X11 a name and an icon", async () => {
  const home = temporaryFolder();
  vi.stubEnv("XDG_DATA_HOME", home);
  const given = join(home, "given.png");
  writeFileSync(given, "picture");
  const folders = { userData: home, logs: home, application: home, resources: home };
  const command = { executable: "/usr/bin/node", args: ["/a/main.js"] };
  await installWindowEntry({ name: "Kelto Dev a", command, folders }, given);
  vi.unstubAllEnvs();

  const waylandClass = "chrome-_text_html,Kelto%20Dev%20a_b_-Default";
  const entry = readFileSync(join(home, "applications", `${waylandClass}.desktop`), "utf8");
  expect(entry).toContain("\nName=Kelto Dev a\n");
  expect(entry).toContain("\nStartupWMClass=Kelto Dev a\n");
  const icon = /^Icon=(.*)$/m.exec(entry)?.[1] ?? "";
  expect(readFileSync(icon, "utf8")).toBe("picture");
});
