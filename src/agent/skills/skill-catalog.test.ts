import { expect, it } from "vitest";
import { buildSkillCatalog, enabledBuiltInSkillIds } from "./skill-catalog.ts";

const integrations = { slack: true, notion: true, looker: false, "kelto-email": true };

it("lists built-in, integration and custom skills, and prefers the user's to the organisation's", () => {
  const catalog = buildSkillCatalog({
    activeIntegrations: integrations,
    orgCustomAgentSkills: [
      { id: "alpha", content: "x", description: "The organisation's" },
      { id: "weekly-review", content: "x", description: "On Mondays", invocationMode: "command" },
    ],
    userCustomAgentSkills: [{ id: "alpha", content: "x" }],
  });
  expect(catalog.slice(0, 17)).toEqual(buildSkillCatalog());
  expect(catalog.slice(0, 20).filter((entry) => !entry.description)).toEqual([]);
  expect(catalog.slice(16, 20)).toMatchObject([
    { id: "kelto-automations", source: "builtin", catalogGroup: "kelto" },
    { id: "notion", source: "integration", catalogGroup: "apps" },
    { id: "slack" },
    { id: "kelto-org-email" },
  ]);
  expect(catalog.slice(20)).toStrictEqual([
    { id: "alpha", name: "Alpha", source: "user-custom", invocationMode: "skill" },
    {
      id: "weekly-review",
      name: "Weekly Review",
      description: "On Mondays",
      source: "org-custom",
      invocationMode: "command",
    },
  ]);
});

it("enables the core skills and the active integrations, Slack before Notion", () => {
  expect(enabledBuiltInSkillIds(integrations).slice(16)).toEqual([
    "slack",
    "notion",
    "kelto-org-email",
  ]);
});
