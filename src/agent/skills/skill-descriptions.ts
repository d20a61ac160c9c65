/** The names and descriptions of skills. */
import { skillDisplayNames, skillIdAliases, type BuiltInSkillId } from "./skill-records.ts";

/** Returns the current id for a retired one, and any other id unchanged. */
export function resolveSkillAlias(id: string): string {
  return skillIdAliases.get(id) ?? id;
}

/** A skill without a name of its own is named after its id: `my-skill` is "My Skill". */
export function skillDisplayName(id: string): string {
  const currentId = resolveSkillAlias(id);
  return (
    skillDisplayNames.get(currentId) ??
    currentId
      .split("-")
      .filter((word) => word !== "")
      .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
      .join(" ")
  );
}

export function skillDescription(id: string): string | undefined {
  return skillDescriptions.get(id);
}

export const skillDescriptions: ReadonlyMap<string, string> = new Map<BuiltInSkillId, string>([
  [
    "conversion-analysis",
    "Analyze funnels, time-to-convert patterns, and cumulative conversion behavior.",
  ],
  ["data-connector-protocol", "Create and manage custom connectors for data sources."],
  ["forecasting", "Build forecasts and predictive analyses with time-series oriented workflows."],
  [
    "growth-accounting",
    "Break down revenue and retention into new, expansion, contraction, and churn.",
  ],
  ["plan", "Turn ambiguous or multi-step work into a compact, goal-oriented plan."],
  [
    "product-analytics",
    "Analyze product usage, activation, retention, funnels, feature adoption, and launch impact.",
  ],
  ["kelto-automations", "Create and edit custom automations only when explicitly requested."],
  [
    "kelto-artifacts",
    "Author element-document artifacts for reports, documents, dashboards, and data apps.",
  ],
  [
    "kelto-dataset",
    "Read and edit durable dataset settings, including visibility and agent catalog access.",
  ],
  ["kelto-docs", "Manage dataset documentation, descriptions, and catalog metadata."],
  ["kelto-flow", "Work with the CLI agent flow workdir, nodes, artifacts, and local files."],
  ["kelto-metrics", "Create and edit metrics with the metric configuration workflow."],
  [
    "kelto-node",
    "Create, preview, execute, inspect, poll, and cancel analytical nodes with kelto node warehouse, kelto node duckdb, kelto node model, kelto node preview, and kelto run.",
  ],
  ["kelto-query", "Model parameterized query nodes and DAG input wiring."],
  ["kelto-triggers", "Create and inspect trigger-backed automations and scheduled flows."],
  [
    "kelto-visualization",
    "Author visualization specs for charts, native marks like Sankey, tables, and inline stats.",
  ],
  ["xmr-analysis", "Run XmR and process-behavior analysis for signal vs noise problems."],
  [
    "hubspot",
    "Route between connected HubSpot surfaces: live CRM tools versus warehouse datasets.",
  ],
  ["lark", "Read and reply to the exact Lark conversation that triggered the agent."],
  ["looker", "Use connected Looker dashboards, Looks, and Explores."],
  ["metabase", "Use connected Metabase dashboards, cards, schemas, and saved SQL."],
  ["netsuite", "Use connected NetSuite data with SuiteQL and table-reference guidance."],
  ["notion", "Use connected Notion pages, blocks, and databases."],
  ["slack", "Use connected Slack channels, threads, and workspace context."],
  [
    "kelto-org-email",
    "Draft organization-authored email to external customers or prospects and request human approval before delivery through the organization provider.",
  ],
]);
