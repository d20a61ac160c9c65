/**
 * Builds the text of `AGENTS.md`: the reference of the `kelto` tool, and what applies to this turn.
 */
import { CSV_PLACEHOLDERS } from "./csv-placeholders.ts";
import { resolveReportingDate } from "./reporting-date.ts";
import { sessionContextBlocks, type SessionContext } from "./session-context.ts";
import { fillText, readText } from "./text.ts";

export interface AgentInstructionsInput extends SessionContext {
  readonly reportingTimeZone?: string | undefined;
  readonly now?: Date | undefined;
}

const SECTIONS_BEFORE_SESSION = [
  "cli-reference",
  "glossary",
  "decision-rules",
  "workflow-commands",
  "discovery-commands",
  "duckdb",
  "low-level-node-commands",
  "flow-commands",
  "artifact-commands",
  "visualization-commands",
  "metric-commands",
  "dataset-commands",
  "documentation-commands",
  "scan-commands",
  "output-parsing",
  "guidelines",
];

export function buildDynamicAgentInstructions(input: AgentInstructionsInput = {}): string {
  const today = resolveReportingDate(input.reportingTimeZone, input.now ?? new Date());
  const section = (name: string) =>
    fillText(readText(`instructions/${name}`), { ...CSV_PLACEHOLDERS, ...today });
  const sections = [
    "# Kelto Dynamic Agent Instructions",
    ...SECTIONS_BEFORE_SESSION.map(section),
    "## Session Context",
    ...sessionContextBlocks(input),
    section("response-language"),
    section("current-date"),
    ...(input.sqlDialect ? [section("current-date-and-dialect")] : []),
  ];
  return `${sections.join("\n\n")}\n`;
}
