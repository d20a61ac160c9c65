/**
 * Builds the text of `AGENTS.md`: the reference of the `kelto` tool, and what applies to this turn.
 */
import { CSV_PLACEHOLDERS } from "./csv-placeholders.ts";
import { earlierRequestDay, resolveReportingDate } from "./reporting-date.ts";
import { sessionContextBlocks, type SessionContext } from "./session-context.ts";
import { fillText, readText } from "./text.ts";

export interface AgentInstructionsInput extends SessionContext {
  readonly reportingTimeZone?: string | undefined;
  readonly now?: Date | undefined;
  /**
   * When the cloud asked for the chat's newest run as a background agent. The run can start up to a
   * week later.
   */
  readonly requestedAt?: string | undefined;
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
  const { reportingTimeZone, requestedAt, now = new Date() } = input;
  const today = resolveReportingDate(reportingTimeZone, now);
  const requestDay = earlierRequestDay(requestedAt, reportingTimeZone, today.date);
  const section = (name: string) =>
    fillText(readText(`instructions/${name}`), { ...CSV_PLACEHOLDERS, ...today, ...requestDay });
  const sections = [
    "# Kelto Dynamic Agent Instructions",
    ...SECTIONS_BEFORE_SESSION.map(section),
    "## Session Context",
    ...sessionContextBlocks(input),
    section("response-language"),
    section("current-date"),
    ...(requestDay ? [section("earlier-request-day")] : []),
    ...(input.sqlDialect ? [section("current-date-and-dialect")] : []),
  ];
  return `${sections.join("\n\n")}\n`;
}
