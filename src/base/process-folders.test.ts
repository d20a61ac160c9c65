import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, symlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, it, vi } from "vitest";
import { makeProcessFolder, removeAbandonedFolders } from "./process-folders.ts";
import { temporaryFolder } from "./testing/temporary-folder.ts";

it("removes the folders of ended processes, and nothing else", async () => {
  const parent = temporaryFolder();
  const own = basename(await makeProcessFolder(parent, "work-"));
  const { pid: ended } = spawnSync("true");
  const others = [
    `work-${ended}`,
    `work-${ended}-notes.txt`,
    "work-AbCdEf",
    `export-${ended}-AbCdEf`,
  ];
  for (const name of [`work-${ended}-AbCdEf`, ...others])
    mkdirSync(join(parent, name, "inner"), { recursive: true });
  await removeAbandonedFolders(parent, "work-");
  expect(readdirSync(parent)).toEqual([own, ...others].toSorted());
});

it("removes no folder of another user, and follows no symlink", async () => {
  const parent = temporaryFolder();
  const { pid: ended } = spawnSync("true");
  const [folder, link] = [`work-${ended}-AbCdEf`, `work-${ended}-linked`];
  mkdirSync(join(parent, folder));
  symlinkSync(temporaryFolder(), join(parent, link));
  const asStranger = vi.spyOn(process as { getuid(): number }, "getuid").mockReturnValue(54_321);
  await removeAbandonedFolders(parent, "work-");
  expect(readdirSync(parent)).toEqual([folder, link]);
  asStranger.mockRestore();
  await removeAbandonedFolders(parent, "work-");
  expect(readdirSync(parent)).toEqual([link]);
});
