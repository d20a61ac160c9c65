import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { buildDynamicAgentInstructions, type AgentInstructionsInput } from "./agents-md.ts";
import { resolveReportingDate } from "./reporting-date.ts";
import { cliAgentSystemPrompt, piSystemPrompt } from "./system-prompt.ts";

const automationRunContext = { triggerType: null, ownerEmailNotification: "unknown" } as const;

const CASES: [AgentInstructionsInput, headings: string][] = [
  [{}, "Repository Access, Websites, Email Approval Requests"],
  [
    { companyDescription: "", customInstructions: " \n", webSearchHosts: [] },
    "Repository Access, Websites, Email Approval Requests",
  ],
  [
    { defaultCurrency: "eur", reportingTimeZone: "Mars/Olympus", agentDispatchKind: "background" },
    "Repository Access, Websites, Email Approval Requests, Final Deliverable",
  ],
  [
    { agentDispatchKind: "background", automationRunContext },
    "Repository Access, Websites, Automation Run, Final Deliverable",
  ],
  [
    {
      companyDescription: "a",
      customInstructions: "b",
      defaultCurrency: "EUR",
      sqlDialect: "snowflake",
      restApiConnections: [{ connectionId: "c", name: "d", baseUrl: "e" }],
      webSearchHosts: ["h"],
      presetSystemPrompt: "i",
      automationRunContext: { triggerType: "cron", ownerEmailNotification: "enabled" },
    },
    "Organization Context, Organization Custom Instructions, Default currency, SQL Dialect, Workspace REST API Connections, Repository Access, Web Access, Agent Brief, Mission, Automation Run, Email Approval Requests",
  ],
];

describe("the text of AGENTS.md", () => {
  it.each(CASES)("AGENTS.md has the blocks that apply to %j", (input, headings) => {
    const text = buildDynamicAgentInstructions(input);
    const session = text.split("## Session Context\n")[1]?.replace(/```[\s\S]*?```/g, "") ?? "";
    expect(Array.from(session.matchAll(/^#+ (.*)/gm), ([, heading]) => heading)).toEqual([
      ...headings.split(", "),
      "Response Language",
      "Current Date",
      ...(input.sqlDialect ? ["Reconciling this with the SQL dialect guidance"] : []),
    ]);
    expect(cliAgentSystemPrompt + piSystemPrompt("/skills") + text).not.toMatch(
      /\[\[|\n\n\n|undefined/,
    );
  });

  it("AGENTS.md contains the organisation's texts unchanged, and lists its settings", () => {
    const words = "# Ours\n\n  $& [[date]] [[unknown]] $kelto-email  \n";
    const text = buildDynamicAgentInstructions({
      companyDescription: words,
      customInstructions: words,
      presetSystemPrompt: "Use $kelto-email.",
      webSearchHosts: ["b.example", "a.example"],
      automationRunContext,
    });
    expect(text.split(words)).toHaveLength(3);
    expect(text).toContain("### Mission\n\nUse $kelto-org-email.\n");
    expect(text).toContain("`b.example`, `a.example`.");
    expect(text).toContain("This is an unattended automation run.\n");
  });
});

it.each([
  [undefined, "2026-01-02", "Friday", "UTC"],
  ["UTC", "2026-01-02", "Friday", "UTC"],
  [" ", "2026-01-02", "Friday", "UTC"],
  ["Mars/Olympus", "2026-01-02", "Friday", "UTC"],
  ["utc", "2026-01-02", "Friday", "utc (organization reporting timezone)"],
  ["America/Lima", "2026-01-01", "Thursday", "America/Lima (organization reporting timezone)"],
])("in the time zone %j, today is %s", (zone, date, dayOfWeek, timeZoneLabel) => {
  const now = new Date("2026-01-02T03:30Z");
  expect(resolveReportingDate(zone, now)).toEqual({ date, dayOfWeek, timeZoneLabel });
});

it.each([
  ["2026-01-01T04:30Z", "UTC", "2026-01-01 (Thursday)"],
  ["2026-01-01T04:30Z", "America/Lima", "2025-12-31 (Wednesday)"],
  ["2026-01-01T23:30Z", "Europe/Berlin", undefined], // after midnight in Berlin, so it is today
  ["2026-01-03T03:30Z", "UTC", undefined], // the user's clock is slow
  ["soon", "UTC", undefined],
])(
  "a run requested at %s in the time zone %s is told: %s",
  (requestedAt, reportingTimeZone, day) => {
    const now = new Date("2026-01-02T03:30Z");
    const text = buildDynamicAgentInstructions({ reportingTimeZone, requestedAt, now });
    expect(/run in this chat was requested on (.*?),/.exec(text)?.[1]).toBe(day);
  },
);

/**
 * The commands that the `kelto` tool is known to have. A prompt must not name any others, because
 * agents would try them.
 */
const KNOWN_COMMANDS = `
  whoami, agent search, agent messages, automation show, web search, web fetch, repo list, repo clone,
  api looker, api notion, api slack, discover context, discover tables, discover catalog,
  node warehouse, node duckdb, node external-source, node parameter, node execute, node get,
  node version, run wait, run get, run result, run cancel, flow create, viz create, viz update,
  artifact create, artifact elements, artifact get, artifact comments, artifact list, metric list,
  metric get, dataset get, dataset list, dataset edit, dataset tag, docs list, docs search, docs get,
  scan analyze-sql`;
const KNOWN_FLAGS = `
  name ephemeral relation connector source-key input execute node-id input-node param-mapping param
  flow-id database-config database-config-id from-node name-contains page-size cursor label choice
  default-value spec title elements format visibility file include domain search depth since full dir
  shallow-since deepen id dashboard-id look-id model-name explore-name idempotency-key channel
  thread_ts ts text`;

it("no prompt names a command or flag that the `kelto` tool does not have", () => {
  const files = globSync(["texts/**/*.md", "../context/*.ts"], { cwd: import.meta.dirname });
  const texts = files
    .filter((file) => !file.endsWith(".test.ts") && !file.includes("file-places"))
    .map((file) => readFileSync(join(import.meta.dirname, file), "utf8"))
    .join("\n");
  const named = (pattern: RegExp) => new Set(Array.from(texts.matchAll(pattern), ([, x]) => x));
  expect(named(/\bkelto ([a-z]+(?: [a-z][a-z-]*)?)/g)).toEqual(
    new Set(KNOWN_COMMANDS.trim().split(/,\s+/)),
  );
  expect(named(/--([a-z][\w-]*)/g)).toEqual(new Set(KNOWN_FLAGS.trim().split(/\s+/)));
});
