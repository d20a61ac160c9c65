import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { captureLog, setUpTestHost, writeFiles } from "../runtimes/testing/test-host.ts";
import { linkEnabledSkills, linkPiSkills, writeCustomSkills } from "./skills.ts";

it("links the enabled skills, and lets no custom one replace them or leave the folder", async () => {
  const { temporary: workDir, resources } = setUpTestHost();
  const log = captureLog();
  writeFiles(resources, { "skills/kelto-docs/SKILL.md": "shipped", "skills/off/SKILL.md": "" });
  await linkEnabledSkills(workDir, ["kelto-docs", "own", "../skills"]);
  await writeCustomSkills(workDir, [{ id: "own", content: "old" }]);
  const ids = ["own", "kelto-docs", "kelto-docs/deeper", "../skills-x", "."];
  await writeCustomSkills(
    workDir,
    ids.map((id) => ({ id, description: " ", content: " new\n" })),
  );
  await linkPiSkills(workDir);

  const read = (id: string) => readFileSync(join(workDir, ".pi/skills", id, "SKILL.md"), "utf8");
  expect(readdirSync(join(workDir, ".opencode"))).toEqual(["skills"]);
  expect(readdirSync(join(workDir, ".pi/skills"))).toEqual(["kelto-docs", "own"]);
  expect(readdirSync(join(resources, "skills/kelto-docs"))).toEqual(["SKILL.md"]);
  expect(read("kelto-docs")).toBe("shipped");
  expect(read("own")).toBe(
    "---\nname: own\ndescription: >\n  Custom skill configured in Kelto\n---\n\nnew\n",
  );
  expect(log()).toContain("Required skill files missing");
});
