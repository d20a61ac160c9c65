import { mkdirSync, readlinkSync, renameSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { writeFiles } from "../runtimes/testing/test-agent-application.ts";
import {
  inspectPluginDependencies,
  type PrebakeStaging,
  stageOpencodePluginPrebake,
} from "./prebaked-packages.ts";

function staging(): PrebakeStaging {
  const prebakeRoot = join(temporaryFolder(), "prebake");
  writeFiles(prebakeRoot, {
    "node_modules/a/index.js": "",
    "package.json": "{}",
    "package-lock.json": "{}",
  });
  return { workDir: temporaryFolder(), prebakeRoot, targetSegments: [".opencode"] };
}

it("replaces an earlier installation once, and again after the application has moved", async () => {
  const wanted = staging();
  writeFiles(wanted.workDir, {
    ".opencode/node_modules/x/index.js": "",
    ".opencode/node_modules/y/index.js": "",
  });
  const together = await Promise.all([wanted, wanted].map(stageOpencodePluginPrebake));
  expect(together).toEqual(["staged", "already-staged"]);
  expect(await inspectPluginDependencies(wanted.workDir)).toEqual({
    present: true,
    packageCount: 1,
  });

  const prebakeRoot = `${wanted.prebakeRoot}-moved`;
  renameSync(wanted.prebakeRoot, prebakeRoot);
  expect(await stageOpencodePluginPrebake({ ...wanted, prebakeRoot })).toBe("staged");
  expect(readlinkSync(join(wanted.workDir, ".opencode/node_modules"))).toBe(
    join(prebakeRoot, "node_modules"),
  );
});

it.each([
  { link: ".opencode", message: "Refusing to stage OpenCode prebake through symlink" },
  { link: ".opencode/package.json", message: "Refusing to stage OpenCode prebake through symlink" },
  {
    link: ".opencode/node_modules",
    message: "Refusing unexpected OpenCode prebake node_modules symlink",
  },
  { changed: { targetSegments: [".."] }, message: "Resolved path escapes root" },
  { changed: { prebakeRoot: "/nowhere" }, message: "OpenCode prebake source is incomplete" },
])("installs nothing, and says why: $message", async ({ link, changed, message }) => {
  const wanted = { ...staging(), ...changed };
  if (link?.includes("/")) mkdirSync(join(wanted.workDir, ".opencode"));
  if (link) symlinkSync(temporaryFolder(), join(wanted.workDir, link));
  await expect(stageOpencodePluginPrebake(wanted)).rejects.toThrow(message);
});
