import { mkdirSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, it } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { dagCachePath, WorkDirContext } from "./work-dir-context.ts";

it("finds the file that lists an agent's nodes, even if the folder's name looks percent-encoded", () => {
  const folder = join(temporaryFolder(), "Q1%20report");
  mkdirSync(folder);
  expect(dagCachePath(folder, "agent.01/x")).toBe(join(folder, "dag-agent_01_x.json"));
});

it("gives temporary files unique names, however long the prefix, and cleans up only such files", async () => {
  const workDir = new WorkDirContext(temporaryFolder());
  const prefix = `temp-${"x".repeat(200)}`;
  for (const path of [workDir.tempFile(prefix, "csv"), workDir.tempFile(prefix, ".csv")]) {
    expect(basename(path)).toMatch(/^temp-x+-\d+-[\da-f]{12}\.csv$/);
    writeFileSync(path, "1");
  }
  writeFileSync(workDir.stableFile("kept", ".md"), "12");
  expect(await workDir.debugInfo()).toMatchObject({ fileCount: 3, totalSize: 4 });
  await workDir.cleanup();
  expect(await workDir.listFiles()).toEqual(["kept.md"]);
  expect(() => workDir.stableFile("tool", ".exe")).toThrow(
    "Invalid stable file path: Invalid file extension",
  );
});
