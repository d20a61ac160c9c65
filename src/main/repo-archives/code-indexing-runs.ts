/**
 * Stores the status of code-indexing runs, in which the product's cloud indexes a source folder.
 * The page reports each status. The run that has changed last comes first. Each change reads and
 * writes the file synchronously, so that no other change is lost.
 */
import { join } from "node:path";
import { Schema } from "effect";
import { readFileIfPresent } from "../../base/read-file-if-present.ts";
import { replaceFileSync } from "../../base/replace-file.ts";
import {
  type CodeIndexingRunMarkInputSchema,
  CodeIndexingRunSchema,
} from "../../contract/desktop-contract/local-agent.ts";

type CodeIndexingRun = typeof CodeIndexingRunSchema.Type;

export function getCodeIndexingRun(userData: string, runKey: string): CodeIndexingRun | null {
  return readCodeIndexingRuns(userData).find((run) => run.runKey === runKey) ?? null;
}

/** Keeps the agent and the flow that are stored for the run, unless the page names others. */
export function markCodeIndexingRun(
  userData: string,
  status: CodeIndexingRun["status"],
  { runKey, agentId, flowId }: typeof CodeIndexingRunMarkInputSchema.Type,
): void {
  const runs = readCodeIndexingRuns(userData);
  const earlier = runs.find((run) => run.runKey === runKey);
  const now = new Date().toISOString();
  const marked = {
    runKey,
    status,
    agentId: agentId ?? earlier?.agentId ?? null,
    flowId: flowId ?? earlier?.flowId ?? null,
    startedAt: earlier?.startedAt ?? now,
    updatedAt: now,
  };
  writeCodeIndexingRuns(userData, [marked, ...runs.filter((run) => run.runKey !== runKey)]);
}

export function clearCodeIndexingRun(userData: string, runKey: string): void {
  const runs = readCodeIndexingRuns(userData);
  const others = runs.filter((run) => run.runKey !== runKey);
  if (others.length < runs.length) writeCodeIndexingRuns(userData, others);
}

const registryFile = (userData: string) => join(userData, "code-indexing-runs.json");
const isCodeIndexingRunEntry = Schema.is(CodeIndexingRunSchema);

/** Leaves out invalid entries. Returns an empty list if the file cannot be read. */
function readCodeIndexingRuns(userData: string): CodeIndexingRun[] {
  const path = registryFile(userData);
  try {
    const text = readFileIfPresent(path)?.toString() ?? "{}";
    const { runs } = Object(JSON.parse(text)) as { runs?: unknown };
    return Array.isArray(runs) ? runs.filter(isCodeIndexingRunEntry) : [];
  } catch (error) {
    console.warn("[code-indexing-run-registry] Failed to read registry, using default", {
      path,
      error: (error as Error).message,
    });
    return [];
  }
}

function writeCodeIndexingRuns(userData: string, runs: readonly CodeIndexingRun[]): void {
  replaceFileSync(registryFile(userData), JSON.stringify({ runs }, null, 2));
}
