/** The blocks of `AGENTS.md` that depend on the organisation, the preset and the turn. */
import type {
  AgentDispatchKind,
  AutomationRunContext,
  RestApiConnectionRef,
} from "../../agent-rpc/records/runtime-config-inputs.ts";
import type { SqlDialect } from "../../sql/dialect-keys.ts";
import { buildSqlDialectPrompt } from "../../sql/dialect-profiles.ts";
import { rewriteLegacySkillMentions } from "../skills/skill-mentions.ts";
import { repositoryAccessSection } from "./repositories.ts";
import { fillText, readText } from "./text.ts";

export interface SessionContext {
  readonly sqlDialect?: SqlDialect | undefined;
  readonly customInstructions?: string | undefined;
  readonly companyDescription?: string | undefined;
  readonly presetSystemPrompt?: string | undefined;
  readonly defaultCurrency?: string | undefined;
  /** Absent counts as "interactive". */
  readonly agentDispatchKind?: AgentDispatchKind | undefined;
  readonly automationRunContext?: AutomationRunContext | null | undefined;
  /** Absent when web search is off; empty when it is on and no website was named. */
  readonly webSearchHosts?: readonly string[] | undefined;
  readonly restApiConnections?: readonly RestApiConnectionRef[] | undefined;
}

/** Returns the blocks that apply to the session, in their order, each with its heading. */
export function sessionContextBlocks(session: SessionContext): string[] {
  const { companyDescription, customInstructions, presetSystemPrompt, defaultCurrency } = session;
  const { sqlDialect, restApiConnections = [] } = session;
  const automation = session.automationRunContext;
  const inBackground = session.agentDispatchKind === "background";
  return [
    hasWords(companyDescription) && block("organization-context", { companyDescription }),
    hasWords(customInstructions) && block("custom-instructions", { customInstructions }),
    defaultCurrency &&
      isSupportedCurrency(defaultCurrency) &&
      block("default-currency", { code: defaultCurrency }),
    sqlDialect && block("sql-dialect", { sqlDialect, rules: buildSqlDialectPrompt(sqlDialect) }),
    restApiConnections.length > 0 && restApiBlock(restApiConnections),
    repositoryAccessSection(),
    webBlock(session.webSearchHosts),
    hasWords(presetSystemPrompt) &&
      block("agent-brief", { mission: rewriteLegacySkillMentions(presetSystemPrompt) }),
    automation && automationBlock(automation),
    !inBackground && block("email-approval-interactive"),
    inBackground && !automation && block("email-approval-background"),
    inBackground && block("final-deliverable"),
  ].flatMap((text) => text || []);
}

const SUPPORTED_CURRENCIES = new Set(Intl.supportedValuesOf("currency"));

/** Accepts only ISO 4217 codes in upper case. */
export function isSupportedCurrency(code: string): boolean {
  return SUPPORTED_CURRENCIES.has(code);
}

/** A setting that contains only spaces would give a heading with no text under it. */
function hasWords(text: string | undefined): text is string {
  return Boolean(text?.trim());
}

function block(name: string, values: Readonly<Record<string, string>> = {}): string {
  return fillText(readText(`session/${name}`), values);
}

function restApiBlock(connections: readonly RestApiConnectionRef[]): string {
  const lines = connections.map(
    ({ name, connectionId, baseUrl }) =>
      `- ${name} (connection id \`${connectionId}\`): ${baseUrl}`,
  );
  return block("rest-api-connections", { connections: lines.join("\n") });
}

function webBlock(hosts: readonly string[] | undefined): string {
  if (!hosts) return block("web-search-off");
  if (hosts.length === 0) return block("web-search-without-sites");
  return block("web-access", { hosts: hosts.map((host) => `\`${host}\``).join(", ") });
}

function automationBlock({ triggerType, ownerEmailNotification }: AutomationRunContext): string {
  const trigger = triggerType ? ` from a ${triggerType} trigger` : "";
  if (ownerEmailNotification === "enabled") return block("automation-with-email", { trigger });
  const notification = ownerEmailNotification === "disabled" ? "not configured" : "unknown";
  return block("automation-without-email", { trigger, notification });
}
