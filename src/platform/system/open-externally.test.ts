/*
 * Checks which addresses openExternally hands to the system, and in what form. Fake `xdg-open` and
 * `open` commands write their arguments to a file in a temporary folder, so the tests can see what
 * was passed on, or that no command ran.
 */
import { chmodSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { withoutTimeLimits } from "../../base/testing/without-time-limits.ts";
import { openExternally } from "./open-externally.ts";

describe("openExternally", () => {
  let folder: string;
  let opened: string;
  const command = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
  };
  beforeEach(() => {
    folder = temporaryFolder();
    opened = join(folder, "opened");
    // The folder comes first, so the fakes are found before real commands of the same name.
    vi.stubEnv("PATH", `${folder}${delimiter}${process.env["PATH"]}`);
    // Writes the number of arguments, then each argument on its own line.
    for (const name of ["xdg-open", "open"]) command(name, `printf '%s\\n' "$#" "$@" > ${opened}`);
  });
  afterEach(() => vi.unstubAllEnvs());

  it.each([
    "https://example.test/?a=$(touch%20x)&b=`id`;exit",
    "http://localhost:5173/",
    "mailto:a@example.test?subject=x%20y",
  ])("passes %s on as one argument", async (url) => {
    await withoutTimeLimits(() => openExternally(url));
    // A URL that a shell had split or expanded would change the count or the text.
    expect(readFileSync(opened, "utf8")).toBe(`1\n${url}\n`);
  });

  it.each(["file:///etc/passwd", "javascript:alert(1)", "--help", "/bin/sh", "ms-word:x"])(
    "refuses %s",
    async (url) => {
      // `--help` and `/bin/sh` do not parse as URLs, while the others parse but have a scheme that
      // is refused.
      await expect(openExternally(url)).rejects.toThrow(/not opened outside|Invalid URL/);
      expect(existsSync(opened)).toBe(false);
    },
  );

  it("fails when nothing could be opened", async () => {
    // Replaces both fakes, so the failure is the same whichever command the system uses.
    for (const name of ["xdg-open", "open"]) command(name, "exit 3");
    const opening = withoutTimeLimits(() => openExternally("https://example.test/"));
    await expect(opening).rejects.toThrow("answered 3");
  });
});
