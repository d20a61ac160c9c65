import { spawnSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import {
  setUpTestAgentApplication,
  writeFiles,
} from "../../runtimes/testing/test-agent-application.ts";
import { removeAbandonedTranscripts } from "./transcripts.ts";

it("deletes the transcripts of ended processes' work directories, but none of the user's", async () => {
  const { home } = setUpTestAgentApplication();
  vi.stubEnv("CLAUDE_CONFIG_DIR", undefined);
  const { pid: ended } = spawnSync("true");
  const kept = [
    "-home-ada-kelto-local-agent-notes",
    `-tmp-kelto-0-kelto-local-agent-${process.pid}-AbCdEf`,
  ];
  const left = ["kelto-0-kelto-local-agent", "kelto-local-agent-user-0"].map(
    (folder) => `-tmp-${folder}-${ended}-AbCdEf`,
  );
  const projects = join(home, ".claude/projects");
  for (const name of [...kept, ...left]) writeFiles(projects, { [`${name}/1.jsonl`]: "" });
  await removeAbandonedTranscripts();
  expect(readdirSync(projects)).toEqual(kept);
});
