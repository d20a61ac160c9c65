import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { registerUrlScheme, unregisterUrlScheme } from "./url-scheme.ts";

const open = (link: string) =>
  execFileSync("sh", ["-c", 'xdg-open "$0"', link], { stdio: "ignore" });

describe.runIf(process.platform === "linux")("a URL scheme", () => {
  let home: string;
  beforeEach(() => {
    home = temporaryFolder();
    vi.stubEnv("HOME", home);
    for (const name of ["DATA", "CONFIG"]) vi.stubEnv(`XDG_${name}_HOME`, join(home, name));
    mkdirSync(join(home, "CONFIG"));
    vi.stubEnv("DISPLAY", ":none"); // without a display, xdg-open looks only for text browsers
  });
  afterEach(() => vi.unstubAllEnvs());

  it("opens links in the application until it is unregistered", async () => {
    const script = join(home, "Téléchargements.mjs");
    const seen = join(home, "seen");
    writeFileSync(
      script,
      `import { writeFileSync } from "node:fs"; writeFileSync(${JSON.stringify(seen)}, process.argv[2]);`,
    );
    const handler = { applicationName: "Kelto Test", scheme: "kelto-test" };
    await registerUrlScheme({ ...handler, executable: process.execPath, args: [script] });
    const link = "kelto-test://auth-callback?version=1&ticket=a%20b";
    open(link);
    await expect.poll(() => existsSync(seen) && readFileSync(seen, "utf8")).toBe(link);
    expect(readdirSync(join(home, "DATA/applications"))).toContain("kelto-test-kelto-test.desktop");
    await unregisterUrlScheme(handler);
    expect(readdirSync(join(home, "DATA/applications"))).not.toContain(
      "kelto-test-kelto-test.desktop",
    );
  });

  it("quotes special characters in a command", async () => {
    const handler = { applicationName: "Kelto", scheme: "kelto-test", executable: "/bin/echo" };
    await registerUrlScheme({ ...handler, args: ['/a b/100% "$HOME" `x` \\'] });
    const entry = readFileSync(join(home, "DATA/applications/kelto-kelto-test.desktop"), "utf8");
    const quoted = String.raw`"/a b/100%% \\"\\$HOME\\" \\'x\\' \\\\"`.replaceAll("'", "`");
    expect(entry).toContain(`Exec=/bin/echo ${quoted} %u`);
  });

  it("keeps the source of the macOS handler where no other user can replace it", async () => {
    const platform = Object.getOwnPropertyDescriptor(process, "platform")!;
    Object.defineProperty(process, "platform", { ...platform, value: "darwin" });
    onTestFinished(() => void Object.defineProperty(process, "platform", platform));
    const [programs, temporary] = [temporaryFolder(), temporaryFolder()];
    // `osacompile` gets "-o", the path of the program to create, and the path of the source.
    const compiler = `#!/bin/sh\nls "$TMPDIR" > "$HOME/found"; cat "$3" > "$HOME/compiled"; exit 1\n`;
    writeFileSync(join(programs, "osacompile"), compiler, { mode: 0o755 });
    vi.stubEnv("TMPDIR", temporary).stubEnv("PATH", `${programs}:${process.env["PATH"]}`);

    const handler = { applicationName: "Kelto", scheme: "kelto-test", executable: "/kelto" };
    await expect(registerUrlScheme({ ...handler, args: [] })).rejects.toThrow("osacompile");
    expect(readFileSync(join(home, "compiled"), "utf8")).toContain('quoted form of "/kelto"');
    expect(readFileSync(join(home, "found"), "utf8")).toBe("");
    expect(readdirSync(join(home, "Applications"))).toEqual([]);
  });

  it.each(["Upper", "with space", "", "a/../b"])("refuses %j as a scheme", async (scheme) => {
    const handler = { applicationName: "Kelto", scheme, executable: "/bin/true", args: [] };
    await expect(registerUrlScheme(handler)).rejects.toThrow("no URL scheme");
  });
});
