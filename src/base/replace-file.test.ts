import { mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { replaceFile, replaceFileSync } from "./replace-file.ts";
import { temporaryFolder } from "./testing/temporary-folder.ts";

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

describe.each([
  { name: "replaceFile", replace: replaceFile },
  {
    name: "replaceFileSync",
    replace: async (...values: Parameters<typeof replaceFileSync>) => replaceFileSync(...values),
  },
])("the function $name", ({ replace }) => {
  it("replaces the file with a new one of the given mode, and creates its folder", async () => {
    const file = join(folder, "a", "b", "state.json");
    await replace(file, "a long old content");
    const { ino } = statSync(file);
    await replace(file, Buffer.from("new"), 0o600);
    expect(readFileSync(file, "utf8")).toBe("new");
    expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(statSync(file).ino).not.toBe(ino); // a file written in place could end half-way
    expect(readdirSync(join(folder, "a", "b"))).toEqual(["state.json"]);
  });

  it("leaves no temporary file behind when it fails", async () => {
    const taken = join(folder, "taken");
    mkdirSync(join(taken, "by a folder"), { recursive: true });
    await expect(replace(taken, "new")).rejects.toThrow(/EISDIR|ENOTEMPTY|EEXIST/);
    expect(readdirSync(folder)).toEqual(["taken"]);
  });
});
