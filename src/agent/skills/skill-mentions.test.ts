import { expect, it } from "vitest";
import { parseSkillMentions, rewriteLegacySkillMentions } from "./skill-mentions.ts";

it.each<[text: string, ids: string[]]>([
  ["$plan.", ["plan"]],
  ["($plan, then $slack)", ["plan", "slack"]],
  ["$plan $plan $Plan", ["plan"]],
  ["$plan_b $planB $plan.md a$plan -$plan", []],
  ["$plan$slack", ["plan"]],
  [`$${"a".repeat(64)} $${"b".repeat(65)}`, ["a".repeat(64)]],
  ["$kelto-kapp and $kelto-artifacts", ["kelto-artifacts"]],
  ["`$plan` ```\n$slack\n``` ~~~\n$lark\n~~~", []],
  ["a`b`$plan", ["plan"]],
  ["a ` alone\n$plan `", ["plan"]],
])("the text %j mentions the skills %j", (text, ids) => {
  expect(parseSkillMentions(text).map(({ id }) => id)).toEqual(ids);
});

it("finds the skills in several texts, with their display names", () => {
  expect(parseSkillMentions(["$kelto-email", undefined, "$weekly--review $constructor"])).toEqual([
    { id: "kelto-org-email", displayName: "Organization Email Drafts" },
    { id: "weekly--review", displayName: "Weekly Review" },
    { id: "constructor", displayName: "Constructor" },
  ]);
});

it("rewrites only the retired e-mail skill, and only outside code", () => {
  const kept = "`$kelto-email` ```\n$kelto-email\n``` $kelto-kapp $kelto-emails";
  expect(rewriteLegacySkillMentions(`($kelto-email) ${kept} \`x\`$kelto-email.`)).toBe(
    `($kelto-org-email) ${kept} \`x\`$kelto-org-email.`,
  );
});
