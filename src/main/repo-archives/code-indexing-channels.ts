/** Handles the page's requests to read and change the status of runs that index a source folder. */
import {
  CodeIndexingRunGetInputSchema,
  CodeIndexingRunMarkInputSchema,
} from "../../contract/desktop-contract/local-agent.ts";
import type { PageChannels } from "../../platform/desktop.ts";
import { handleRequest } from "../channels/channel-handlers.ts";
import {
  clearCodeIndexingRun,
  getCodeIndexingRun,
  markCodeIndexingRun,
} from "./code-indexing-runs.ts";

export function registerCodeIndexingChannels(pageChannels: PageChannels, userData: string): void {
  handleRequest(pageChannels, "codeIndexingRunGet", CodeIndexingRunGetInputSchema, ({ runKey }) =>
    getCodeIndexingRun(userData, runKey),
  );
  handleRequest(pageChannels, "codeIndexingRunMarkStarted", CodeIndexingRunMarkInputSchema, (run) =>
    markCodeIndexingRun(userData, "started", run),
  );
  handleRequest(
    pageChannels,
    "codeIndexingRunMarkAccepted",
    CodeIndexingRunMarkInputSchema,
    (run) => markCodeIndexingRun(userData, "accepted", run),
  );
  handleRequest(pageChannels, "codeIndexingRunClear", CodeIndexingRunGetInputSchema, ({ runKey }) =>
    clearCodeIndexingRun(userData, runKey),
  );
}
