import { Schema } from "effect";
import { describe, expect, it } from "vitest";
import { problemsOf } from "../../agent-rpc/testing/problems.ts";
import {
  allBuiltInSkillIds,
  CustomAgentSkills,
  skillCatalogGroups,
  skillDisplayNames,
  skillIdAliases,
} from "./skill-records.ts";

describe("the check of custom skills", () => {
  const KEBAB = "Skill IDs must be kebab-case (lowercase letters, numbers, and hyphens).";
  const COLLISION = "Skill ID collides with a built-in skill.";
  const skill = (id: string, more: object = {}) => ({ id, content: " text ", ...more });

  it.each([
    { skills: [skill(" own-skill- ")], issues: [] },
    { skills: [skill("a".repeat(64)), skill("model")], issues: [] },
    {
      skills: [skill("Plan"), skill("-a"), skill("a_b")],
      issues: ["0.id", "1.id", "2.id"].map((at) => `${at}: ${KEBAB}`),
    },
    {
      skills: [" plan ", "kelto-email", "kelto-kapp", "amplitude"].map((id) => skill(id)),
      issues: [0, 1, 2, 3].map((at) => `${at}.id: ${COLLISION}`),
    },
    {
      skills: [skill("model", { invocationMode: "command" })],
      issues: ["0.id: Command ID is reserved for a built-in composer command."],
    },
    {
      skills: [skill("a"), skill(" a"), skill("b"), skill("a")],
      issues: ["1.id: Duplicate skill id: a", "3.id: Duplicate skill id: a"],
    },
    {
      skills: [skill("a".repeat(65)), skill("b", { content: " ", description: 1 })],
      issues: [
        `0.id: Expected a string at most 64 character(s) long, actual "${"a".repeat(65)}"`,
        "1.description: Expected string, actual 1",
        '1.content: Expected a string at least 1 character(s) long, actual ""',
      ],
    },
    {
      skills: [skill("model", { invocationMode: "command", description: 1 }), skill("model "), {}],
      issues: [
        "0.description: Expected string, actual 1",
        "0.id: Command ID is reserved for a built-in composer command.",
        "2.id: is missing",
        "2.content: is missing",
        "1.id: Duplicate skill id: model",
      ],
    },
  ])("names every problem of $skills", ({ skills, issues }) => {
    expect(problemsOf(CustomAgentSkills, skills)).toEqual(issues);
  });

  it("accepts at most 50 custom skills, and trims their texts", () => {
    const skills = Array.from({ length: 51 }, (_, index) => skill(` s${index}`));
    expect(problemsOf(CustomAgentSkills, skills)).toHaveLength(1);
    const kept = Schema.decodeUnknownSync(CustomAgentSkills)(skills.slice(1));
    expect(kept[0]).toEqual({ id: "s1", content: "text" });
  });
});

it("every built-in skill has a group, and every one except Amplitude's has a display name", () => {
  expect([...skillCatalogGroups.keys()]).toEqual(allBuiltInSkillIds);
  expect([...skillDisplayNames.keys(), "amplitude"]).toEqual(allBuiltInSkillIds);
  for (const target of skillIdAliases.values()) expect(skillDisplayNames.has(target)).toBe(true);
});
