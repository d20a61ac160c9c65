/**
 * Builds the system prompt. It is the same for every organisation, agent and turn. Only the names
 * of the tools differ between OpenCode and Pi.
 */
import { CSV_PLACEHOLDERS } from "./csv-placeholders.ts";
import { fillText, readText } from "./text.ts";

const SECTIONS_AFTER_TONE = [
  "analytical-correctness",
  "tool-usage",
  "prior-chat-context",
  "references",
  "deliverables",
  "analytical-model",
  "data-discovery",
  "node-run-workflow",
  "codebase-exploration",
  "delegation",
  "task-management",
  "safety",
];

const OPENCODE_TOOLS = {
  fileTools: "`Read`, `Glob` and `Grep`",
  readTool: "`Read`",
  todoTool: "`TodoWrite`",
  loadingSkills: "by its name with the skill tool",
};

/**
 * Pi lists only the skills that existed when it started, so the prompt says where to find new ones.
 */
const piTools = (skillsFolder: string): typeof OPENCODE_TOOLS => ({
  fileTools: "`read`",
  readTool: "`read`",
  todoTool: "`manage_todos`",
  loadingSkills: `by reading \`${skillsFolder}/<name>/SKILL.md\` with \`read\`, also one that your list does not name yet`,
});

export const agentToneBlock = readText("system/tone");

export const cliAgentSystemPrompt = buildAgentSystemPrompt(agentToneBlock);

/** Pi has no sub-agents to delegate to. */
export const piSystemPrompt = (skillsFolder: string) =>
  buildAgentSystemPrompt(
    agentToneBlock,
    piTools(skillsFolder),
    SECTIONS_AFTER_TONE.filter((name) => name !== "delegation"),
  );

export function buildAgentSystemPrompt(
  toneBlock: string,
  tools = OPENCODE_TOOLS,
  sections: readonly string[] = SECTIONS_AFTER_TONE,
): string {
  const places = { ...CSV_PLACEHOLDERS, ...tools };
  return [
    readText("system/opening"),
    toneBlock,
    ...sections.map((name) => fillText(readText(`system/${name}`), places)),
  ].join("\n\n");
}
