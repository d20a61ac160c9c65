import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../base/testing/temporary-folder.ts";
import { addPlaceholders, removePlaceholders } from "./placeholders.ts";

describe.runIf(process.platform === "linux")("placeholders for protected files", () => {
  it("stay while a Pi process needs them, and leave the user's own folders alone", async () => {
    const cwd = temporaryFolder();
    const make = (folder: string) => mkdirSync(join(cwd, folder), { recursive: true });
    make(".idea");
    make(".vscode/extensions");
    make(`.bashrc/kelto-sandbox-${process.ppid}`);
    make(".zshrc/kelto-sandbox-of-a-process-that-was-killed");

    await addPlaceholders(cwd);
    const ours = `kelto-sandbox-${process.pid}`;
    expect(readdirSync(join(cwd, ".claude/settings.json"))).toEqual([ours]);
    expect(readdirSync(join(cwd, ".bashrc"))).toContain(ours);
    expect(readdirSync(join(cwd, ".vscode"))).toEqual(["extensions"]);
    expect(readFileSync(join(cwd, ".gitmodules"), "utf8")).toMatch(/^#.*\n$/);

    removePlaceholders(cwd);
    expect(readdirSync(cwd)).toEqual([".bashrc", ".gitmodules", ".idea", ".vscode"]);
    rmSync(join(cwd, ".bashrc"), { recursive: true }); // as when the other process ends
    removePlaceholders(cwd);
    expect(readdirSync(cwd)).toEqual([".idea", ".vscode"]);
  });

  it("are not made behind a symlink, or in the home folder", async () => {
    const [home, cwd, elsewhere] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];
    vi.stubEnv("HOME", home);
    onTestFinished(() => void vi.unstubAllEnvs());
    symlinkSync(elsewhere, join(cwd, ".claude"));
    for (const folder of [home, cwd]) await addPlaceholders(folder);
    expect([readdirSync(home), readdirSync(elsewhere)]).toEqual([[], []]);
    expect(readdirSync(cwd)).toContain(".bashrc");
  });
});
