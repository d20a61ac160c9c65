import { readdirSync, readFileSync, renameSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { writeTree } from "../../base/testing/write-tree.ts";
import { copyFolder } from "./copy-folder.ts";

it("copies nothing from behind a symlink, even if it replaces a folder during the copy", async () => {
  const home = temporaryFolder();
  const [draft, copy] = [join(home, "drafts", "a"), join(home, "copy")];
  writeTree(home, {
    "private/a.txt": "pin 1234",
    "drafts/a/own/a.txt": "own",
    "drafts/a/b.txt": "own",
  });
  symlinkSync(join(home, "private"), join(draft, "link"));
  let swapped = 0;
  await copyFolder(draft, copy, (path) => {
    if (path === join("own", "a.txt") && swapped++ === 0) {
      renameSync(join(draft, "own"), join(draft, "former"));
      symlinkSync(join(home, "private"), join(draft, "own"));
    }
    return true;
  });
  expect(swapped).toBe(1);
  expect(readdirSync(copy).toSorted()).toEqual(["b.txt", "former"]);
  expect(readFileSync(join(copy, "former", "a.txt"), "utf8")).toBe("own");
});
