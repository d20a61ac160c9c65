/**
 * Decides whether models come through the product's gateway or from the user's own accounts
 * ("byok"). Everything here is synchronous, so that two runtimes that start at once cannot both
 * make the first choice.
 */
import { join } from "node:path";
import { errorMessage } from "../../base/error-cause.ts";
import { readFileIfPresent } from "../../base/read-file-if-present.ts";
import { replaceFileSync } from "../../base/replace-file.ts";
import { isObjectRecord } from "../../base/untyped-values.ts";
import type { LocalAgentProviderModeStateSchema } from "../../contract/desktop-contract/local-agent.ts";
import { agentApplication } from "../application.ts";
import { opencodeAuthJsonPath } from "../work-dir/opencode-folders.ts";

export type ProviderModeState = typeof LocalAgentProviderModeStateSchema.Type;
export type ProviderMode = ProviderModeState["mode"];

export interface ResolvedProviderMode extends Pick<ProviderModeState, "mode" | "source"> {
  readonly envOverrideValue?: string;
}

/**
 * Returns the mode for the settings page. Makes no choice itself, so it returns "gateway" until the
 * first runtime has chosen.
 */
export function getLocalAgentProviderModeState(): ProviderModeState {
  const storedMode = readStore().providerMode;
  const { mode, source } = chosenMode(storedMode) ?? {
    mode: "gateway",
    source: "first-run-resolved",
  };
  return { mode, source, storedMode };
}

/** An open chat uses the new mode from its next message on. */
export function setLocalAgentProviderMode({
  mode,
}: {
  readonly mode: ProviderMode;
}): ProviderModeState {
  writeStore(mode);
  return getLocalAgentProviderModeState();
}

/**
 * Returns the mode for a new runtime. The very first runtime chooses "byok" if the user already has
 * connected accounts.
 */
export function resolveProviderMode(): ResolvedProviderMode {
  const { providerMode, hasResolvedFirstRun } = readStore();
  const chosen = chosenMode(providerMode);
  if (chosen) return chosen;
  if (hasResolvedFirstRun) return { mode: "gateway", source: "first-run-resolved" };
  const mode = connectedAccounts().length > 0 ? "byok" : "gateway";
  // Does not wait for the disk: if the file is lost, the mode is chosen again.
  writeStore(mode, { flush: false });
  return { mode, source: "first-run-resolved" };
}

function chosenMode(stored: ProviderMode | null): ResolvedProviderMode | undefined {
  const override = process.env["HALVEX_DESKTOP_USE_GATEWAY"];
  if (override === "true" || override === "false") {
    return {
      mode: override === "true" ? "gateway" : "byok",
      source: "env-override",
      envOverrideValue: override,
    };
  }
  return stored === null ? undefined : { mode: stored, source: "stored" };
}

const storePath = () => join(agentApplication().userData, "halvex-desktop", "provider-mode.json");

function readStore(): { providerMode: ProviderMode | null; hasResolvedFirstRun: boolean } {
  try {
    const stored: unknown = JSON.parse(readFileIfPresent(storePath())?.toString() ?? "null");
    if (isObjectRecord(stored) && stored["version"] === 1) {
      const mode = stored["providerMode"];
      const providerMode = mode === "gateway" || mode === "byok" ? mode : null;
      return { providerMode, hasResolvedFirstRun: stored["hasResolvedFirstRun"] === true };
    }
  } catch (error) {
    console.warn(
      "[provider-mode-store] Failed to load store; starting empty:",
      errorMessage(error),
    );
  }
  return { providerMode: null, hasResolvedFirstRun: false };
}

function writeStore(providerMode: ProviderMode, options?: { flush: boolean }): void {
  replaceFileSync(
    storePath(),
    JSON.stringify({ version: 1, providerMode, hasResolvedFirstRun: true }, null, 2),
    undefined,
    options,
  );
}

/** Returns the providers for which OpenCode has stored an account of the user. */
export function connectedAccounts(): string[] {
  try {
    const stored = readFileIfPresent(opencodeAuthJsonPath())?.toString().trim();
    const accounts: unknown = JSON.parse(stored || "null");
    if (!isObjectRecord(accounts)) return [];
    return ["openai", "anthropic"].filter((id) => isObjectRecord(accounts[id]));
  } catch (error) {
    // The parser's message quotes the file, which contains API keys.
    const reason = error instanceof SyntaxError ? "it is not valid JSON" : errorMessage(error);
    console.warn("[provider-mode-store] Failed to inspect opencode auth.json:", reason);
    return [];
  }
}
