/** The system prompt: the same for every organisation, agent and turn. */
import { CSV_PLACES } from "./csv-places.ts";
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

export const agentToneBlock = readText("system/tone");

export const cliAgentSystemPrompt = buildAgentSystemPrompt(agentToneBlock);

export function buildAgentSystemPrompt(toneBlock: string): string {
  return [
    readText("system/opening"),
    toneBlock,
    ...SECTIONS_AFTER_TONE.map((name) => fillText(readText(`system/${name}`), CSV_PLACES)),
  ].join("\n\n");
}
