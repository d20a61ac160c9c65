import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import {
  captureLog,
  setUpTestAgentApplication,
  writeFiles,
} from "../runtimes/testing/test-agent-application.ts";
import { linkPiSkills, placeSkills } from "./skills.ts";

it("places an agent's skills, replaces them later, and keeps custom skills inside the folder", async () => {
  const { temporary: workDir, resources } = setUpTestAgentApplication();
  const log = captureLog();
  writeFiles(resources, { "skills/kelto-docs/SKILL.md": "shipped", "skills/slack/SKILL.md": "" });
  await placeSkills(workDir, {
    enabledSkills: ["kelto-docs", "slack", "own", "../skills"],
    customSkills: ["own", "gone"].map((id) => ({ id, content: "old" })),
  });
  await linkPiSkills(workDir);
  const skills = join(workDir, ".pi/skills");
  expect(readdirSync(skills)).toEqual(["gone", "kelto-docs", "own", "slack"]);

  mkdirSync(join(skills, "of-the-agent"));
  const ids = ["own", "kelto-docs", "kelto-docs/deeper", "../skills-x", "."];
  await placeSkills(workDir, {
    enabledSkills: ["kelto-docs", ...ids],
    customSkills: ids.map((id) => ({ id, description: " ", content: " new\n" })),
  });
  const read = (id: string) => readFileSync(join(skills, id, "SKILL.md"), "utf8");
  expect(readdirSync(join(workDir, ".opencode"))).toEqual(["skills"]);
  expect(readdirSync(skills)).toEqual(["kelto-docs", "of-the-agent", "own"]);
  expect(readdirSync(join(resources, "skills/kelto-docs"))).toEqual(["SKILL.md"]);
  expect(read("kelto-docs")).toBe("shipped");
  expect(read("own")).toBe(
    '---\nname: "own"\ndescription: >\n  Custom skill configured in Kelto\n---\n\nnew\n',
  );
  expect(log()).toContain("Required skill files missing");
});
