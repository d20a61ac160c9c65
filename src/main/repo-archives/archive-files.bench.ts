/** Measures how long listing a large source folder blocks the main process. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { listRepoArchiveFiles, readIgnoreRules } from "./archive-files.ts";

const FOLDERS = 600;
const FILES_PER_FOLDER = 100;
const AIM_MS = 1000;

const root = mkdtempSync(join(tmpdir(), "kelto-bench-"));
try {
  for (let folder = 0; folder < FOLDERS; folder += 1) {
    const path = join(root, "packages", `${folder % 20}`, `${folder}`);
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < FILES_PER_FOLDER; file += 1)
      writeFileSync(join(path, `${file}.ts`), "");
  }
  writeFileSync(join(root, ".gitignore"), "*.log\n/coverage/\n.env*\n!.env.example\n");
  const matcher = await readIgnoreRules(root);
  const startedAt = performance.now();
  const files = listRepoArchiveFiles(root, "", matcher);
  const ms = performance.now() - startedAt;
  console.log(`${files.length} files listed in ${ms.toFixed(0)} ms (aim: below ${AIM_MS} ms)`);
} finally {
  rmSync(root, { recursive: true });
}
