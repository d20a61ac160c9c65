/**
 * Builds the keys of runtimes, the places where agents work. Turns with the same key share a
 * runtime. The keys of a family differ only in the runtime's mode (OpenCode or Pi), and a new
 * runtime replaces an idle one of its family.
 */
import { isPiHarnessEnabled } from "../../shared/harness-flag.ts";
import { normalizeServerUrl } from "../cloud/server-url.ts";
import { resolvePiHarnessEnabled } from "../pi/harness-contract.ts";
import type { LocalAgentContext } from "../records.ts";
import type { RuntimeMode } from "./records.ts";

/** Key and family of the runtime that serves the provider sign-in. */
export const AUTH_RUNTIME_KEY = "__auth__";

export function runtimeFamilyKey(context: LocalAgentContext, folder?: string): string {
  return [
    context.orgId,
    context.agentId,
    normalizeServerUrl(context.serverUrl),
    context.analyticalDatabaseId ?? "__no_database__",
    context.flowId ?? "__no_flow__",
    folder ?? "__default__",
  ].join("::");
}

export function runtimeKey(
  context: LocalAgentContext,
  folder: string | undefined,
  mode: RuntimeMode,
): string {
  return `${runtimeFamilyKey(context, folder)}::${mode}`;
}

/** Must be called for every turn, because the page can switch the mode at any time. */
export function selectRuntimeMode(): RuntimeMode {
  return resolvePiHarnessEnabled(harnessSwitches()) ? "pi" : "opencode";
}

export const harnessSwitches = () => ({
  envValue: process.env["KELTO_DESKTOP_PI_HARNESS"],
  flagEnabled: isPiHarnessEnabled(),
});
