import { lstat, mkdir, readdir, readFile, rename, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "@effect/vitest";
import { Effect } from "effect";
import {
  canonicalPluginRoot,
  createPluginTempDirectory,
  ensurePluginDirectory,
  type PluginPathFailure,
  listPluginFiles,
  readPluginFile,
  readPluginTextFile,
  removePluginPath,
  resolveExistingPluginPath,
  resolvePluginTargetPath,
  writePluginFileAtomically,
} from "./plugin-files.ts";
import { tempFolder } from "./testing/temp-folder.ts";

type Operation = (root: string, ...segments: string[]) => Effect.Effect<unknown, PluginPathFailure>;

/** The functions of `plugin-files.ts`, each applied to one path below a root. */
const operations = {
  resolve: (root, ...segments) => resolveExistingPluginPath(root, ...segments),
  target: (root, ...segments) => resolvePluginTargetPath(root, ...segments),
  read: (root, ...segments) => readPluginFile(root, ...segments),
  list: (root, ...segments) => listPluginFiles(root, segments),
  optionalList: (root, ...segments) => listPluginFiles(root, segments, { optional: true }),
  remove: (root, ...segments) => removePluginPath(root, ...segments),
  createFolder: (root, ...segments) => ensurePluginDirectory(root, ...segments),
  createTemporary: (root, ...segments) =>
    createPluginTempDirectory({ pluginRoot: root, parentSegments: segments, prefix: "new-" }),
  write: (root, ...segments) =>
    writePluginFileAtomically({ pluginRoot: root, relativeSegments: segments, data: "new" }),
} satisfies Record<string, Operation>;

/**
 * Creates a plugin's folder that is reached through a symlink. In it are symlinks to a private
 * folder beside it.
 */
const makeFolders = Effect.gen(function* () {
  const base = yield* tempFolder;
  const outside = join(base, "outside");
  const root = join(base, "link-to-plugin");
  yield* Effect.promise(async () => {
    await mkdir(outside);
    await writeFile(join(outside, "private"), "untouched");
    await mkdir(join(base, "plugin", "src"), { recursive: true });
    await symlink(join(base, "plugin"), root);
    await symlink(outside, join(root, "src", "away"));
    await symlink(join(outside, "private"), join(root, "src", "file"));
  });
  return { outside, root };
});

describe("plugin files", () => {
  it.scoped("no operation reads or changes anything behind a symlink", () =>
    Effect.gen(function* () {
      const { outside, root } = yield* makeFolders;
      for (const [name, operate] of Object.entries<Operation>(operations)) {
        for (const segments of [["away"], ["away", "private"], ["file"]]) {
          const error = yield* Effect.flip(operate(root, "src", ...segments));
          expect(error, `${name} ${segments.join("/")}`).toMatchObject({
            _tag: "DcpPluginPathBoundaryError",
            message: expect.stringContaining("(symbolic links are not allowed)"),
          });
        }
      }
      const error = yield* Effect.flip(listPluginFiles(root, ["src"]));
      expect(error.message).toContain("(symbolic links are not allowed)");
      expect(yield* Effect.promise(() => readdir(outside))).toEqual(["private"]);
      expect(yield* readPluginTextFile(outside, "private")).toBe("untouched");
    }),
  );

  it.scoped("a plugin's folder that an agent replaces by a symlink is refused as a root", () =>
    Effect.gen(function* () {
      const { outside, root } = yield* makeFolders;
      const plugin = yield* canonicalPluginRoot(root);
      yield* Effect.promise(async () => {
        await rename(plugin, `${plugin}-away`);
        await symlink(outside, plugin);
      });
      for (const [name, operate] of Object.entries<Operation>(operations)) {
        const error = yield* Effect.flip(operate(plugin, "private"));
        expect(error.message, `${name} on it`).toContain("(symbolic links are not allowed)");
      }
      expect(yield* readPluginTextFile(outside, "private")).toBe("untouched");
    }),
  );

  it.scoped("every operation refuses a path component that could lead out of the folder", () =>
    Effect.gen(function* () {
      const { root } = yield* makeFolders;
      for (const [name, operate] of Object.entries<Operation>(operations)) {
        for (const segment of ["", ".", "..", "a/b", "a\\b", "/etc"]) {
          const error = yield* Effect.flip(operate(root, segment));
          expect(error.message, `${name} "${segment}"`).toContain(
            "(relative path segments must be single validated components)",
          );
        }
      }
    }),
  );

  it.scoped("a file is replaced as a whole, and only its owner can access it", () =>
    Effect.gen(function* () {
      const { root } = yield* makeFolders;
      const write = (data: string) =>
        writePluginFileAtomically({ pluginRoot: root, relativeSegments: ["a", "b", "c"], data });
      yield* write("first");
      yield* Effect.promise(() => writeFile(join(root, "a", "b", "c"), "x", { mode: 0o644 }));
      const long = "second".repeat(100_000);
      const seen = Effect.promise(() => readFile(join(root, "a", "b", "c"), "utf8"));
      const [read] = yield* Effect.all(
        [Effect.all(Array<typeof seen>(20).fill(seen)), write(long)],
        {
          concurrency: "unbounded",
        },
      );
      expect(read.every((text) => text === "x" || text === long)).toBe(true);
      expect(yield* readPluginTextFile(root, "a", "b", "c")).toBe(long);

      const modes = yield* Effect.promise(() =>
        Promise.all(
          ["a", "a/b", "a/b/c"].map(async (path) => (await lstat(join(root, path))).mode),
        ),
      );
      expect(modes.map((mode) => mode & 0o777)).toEqual([0o700, 0o700, 0o600]);
      expect(yield* Effect.promise(() => readdir(join(root, "a", "b")))).toEqual(["c"]);
    }),
  );

  it.scoped("a failed write names the path in its error, and changes nothing", () =>
    Effect.gen(function* () {
      const { root } = yield* makeFolders;
      yield* ensurePluginDirectory(root, "taken", "inside");
      const error = yield* Effect.flip(operations.write(root, "taken"));
      expect(error).toMatchObject({
        _tag: "DcpPluginFileWriteError",
        message: `Failed to atomically write DCP plugin file: ${root}/taken`,
        pluginRoot: root,
      });
      expect((yield* Effect.promise(() => readdir(root))).toSorted()).toEqual(["src", "taken"]);
      const noFolder = yield* Effect.flip(operations.write(root, "taken", "inside", "x", ""));
      expect(noFolder._tag).toBe("DcpPluginPathBoundaryError");
    }),
  );

  it.scoped("a missing file cannot be read, but it can be deleted and listed as optional", () =>
    Effect.gen(function* () {
      const { root } = yield* makeFolders;
      expect(yield* Effect.flip(readPluginFile(root, "none"))).toMatchObject({
        _tag: "DcpPluginFileReadError",
        code: "ENOENT",
        candidatePath: `${root}/none`,
      });
      expect(yield* Effect.flip(listPluginFiles(root, ["none"]))).toMatchObject({ code: "ENOENT" });
      expect(yield* listPluginFiles(root, ["none"], { optional: true })).toEqual([]);
      const missingRoot = listPluginFiles(join(root, "none"), [], { optional: true });
      expect(yield* Effect.flip(missingRoot)).toMatchObject({ code: "ENOENT" });
      yield* removePluginPath(root, "none", "deeper");
      yield* removePluginPath(join(root, "none"));
      yield* operations.write(root, "file");
      expect((yield* Effect.flip(canonicalPluginRoot(join(root, "file")))).message).toContain(
        "(root is not a directory)",
      );
    }),
  );

  it.scoped("files are sorted by name in the same way on every machine", () =>
    Effect.gen(function* () {
      const { root } = yield* makeFolders;
      for (const path of ["b", "a", "Z", "ä", "c/2", "c/10/x", "c/1"]) {
        yield* operations.write(root, "list", ...path.split("/"));
      }
      yield* ensurePluginDirectory(root, "list", "empty");
      const listed = yield* listPluginFiles(root, ["list"]);
      expect(listed.map((file) => file.relativeSegments.slice(1).join("/"))).toEqual([
        "a",
        "ä",
        "b",
        "c/1",
        "c/10/x",
        "c/2",
        "Z",
      ]);
    }),
  );
});
