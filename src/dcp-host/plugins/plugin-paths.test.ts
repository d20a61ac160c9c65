import { execFileSync } from "node:child_process";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import {
  isDcpWorkspaceRoot,
  listDcpWorkspaceRoots,
  resolveDcpPluginPath,
  resolveInstalledDcpPluginPath,
} from "./plugin-paths.ts";
import { isBuiltInFirstPartyPluginPath } from "./plugin-trust.ts";
import { safeReadDcpPluginFileIfPresent } from "./safe-read.ts";

let home: string;
/** The first workspace's folder, which is a symlink. */
let root: string;

beforeEach(() => {
  home = temporaryFolder();
  root = join(home, "linked");
  for (const folder of [
    "real/registry/a",
    "real/registry/b",
    "real/drafts/b",
    ".kelto/plugins/drafts/a",
  ]) {
    mkdirSync(join(home, folder), { recursive: true });
  }
  symlinkSync(join(home, "real"), root);
  symlinkSync(home, join(root, "registry/a/out"));
  vi.stubEnv("HOME", home)
    .stubEnv("XDG_DATA_HOME", " ")
    .stubEnv("HALVEX_DCP_PLUGIN_WORKSPACE", root);
});
afterEach(() => vi.unstubAllEnvs());

describe("plugin paths", () => {
  it("searches root by root, drafts first", () => {
    expect(listDcpWorkspaceRoots("linux")).toEqual(
      ["linked", ".local/share/halvex/plugins", ".kelto/plugins", ".halvex/plugins"].map((path) =>
        join(home, path),
      ),
    );
    expect(resolveDcpPluginPath("a")).toBe(join(root, "registry/a"));
    expect(resolveDcpPluginPath("b")).toBe(join(root, "drafts/b"));
    expect(resolveInstalledDcpPluginPath("b")).toBe(join(root, "registry/b"));
    expect(() => resolveInstalledDcpPluginPath("c")).toThrow(
      "Installed DCP plugin c not found. Checked: ",
    );
  });

  it.each(["", "..", "../a", "a/"])("refuses the id %j", (pluginId) => {
    expect(() => resolveDcpPluginPath(pluginId)).toThrow("Invalid DCP pluginId");
  });

  it("takes a path in either form of a root, but none that leads out", () => {
    expect(resolveDcpPluginPath("", join(home, "real/drafts/new"))).toBe(
      join(home, "real/drafts/new"),
    );
    expect(() => resolveDcpPluginPath("", join(root, "registry/a/out/new"))).toThrow(
      "security violation",
    );
    expect([`${root}/`, `${root}/drafts`].map(isDcpWorkspaceRoot)).toEqual([true, false]);
  });

  it("knows the built-in plugin only in the first root", () => {
    const workspaceRoots = listDcpWorkspaceRoots("linux");
    const isBuiltIn = (candidate: string) =>
      isBuiltInFirstPartyPluginPath({
        pluginId: "csv-file",
        pluginPath: join(candidate, "registry/csv-file"),
        workspaceRoots,
      });
    expect(workspaceRoots.filter(isBuiltIn)).toEqual([root]);
  });
});

describe("a safe read", () => {
  const read = (folder: string, relativePath: string) =>
    safeReadDcpPluginFileIfPresent({
      pluginPath: join(root, folder),
      relativePath,
      allowedRoots: [root],
    });

  it("gives the text, or nothing for what is missing", () => {
    writeFileSync(join(root, "registry/a/file"), "text");
    expect([read("registry/a", "file"), read("registry/a", "gone"), read("gone", "file")]).toEqual([
      "text",
      undefined,
      undefined,
    ]);
  });

  it.each([
    ["..", "file", "outside its configured workspace roots"],
    ["registry/a/out", "file", "may not contain symbolic links"],
    ["registry/a", "out/file", "may not contain symbolic links"],
    ["registry/a", "../b", "escaped its plugin directory"],
    ["registry/a", ".", "escaped its plugin directory"],
    ["registry/a", "pipe", "not a regular file"],
    ["registry/a/pipe", "file", "not a directory"],
  ])("refuses %s, %s", (folder, relativePath, message) => {
    execFileSync("mkfifo", [join(root, "registry/a/pipe")]);
    expect(() => read(folder, relativePath)).toThrow(message);
  });
});
