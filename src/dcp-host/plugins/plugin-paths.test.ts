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
  it("searches the workspaces in order, and in each one drafts before installed plugins", () => {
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

  it.each(["", "..", "../a", "a/"])("refuses the plugin id %j", (pluginId) => {
    expect(() => resolveDcpPluginPath(pluginId)).toThrow("Invalid DCP pluginId");
  });

  it("accepts a path with or without resolved symlinks of the root, but none that leads outside", () => {
    expect(resolveDcpPluginPath("", join(home, "real/drafts/new"))).toBe(
      join(home, "real/drafts/new"),
    );
    expect(() => resolveDcpPluginPath("", join(root, "registry/a/out/new"))).toThrow(
      "security violation",
    );
    expect([`${root}/`, `${root}/drafts`].map(isDcpWorkspaceRoot)).toEqual([true, false]);
  });

  it("recognises the built-in plugin only in the first workspace", () => {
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

describe("reading a plugin's file safely", () => {
  const read = (folder: string, relativePath: string) =>
    safeReadDcpPluginFileIfPresent({
      pluginPath: join(root, folder),
      relativePath,
      allowedRoots: [root],
    });

  it("returns the text, or undefined if the file or folder is missing", () => {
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
  ])("in the folder %s refuses the file %s", (folder, relativePath, message) => {
    execFileSync("mkfifo", [join(root, "registry/a/pipe")]);
    expect(() => read(folder, relativePath)).toThrow(message);
  });
});
