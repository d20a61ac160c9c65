/** Lists the skills that are available to an agent, and selects the ones that it gets. */
import type {
  CliSkillAvailability,
  CustomAgentSkillRecord,
} from "../../agent-rpc/records/runtime-config-inputs.ts";
import { skillDescription, skillDisplayName } from "./skill-descriptions.ts";
import { parseSkillMentions } from "./skill-mentions.ts";
import {
  automationSkillIds,
  coreSkillIds,
  integrationSkillIds,
  skillAvailabilityKey,
  skillCatalogGroups,
  skillInvocationMode,
  type SkillCatalogEntry,
  type SkillSource,
} from "./skill-records.ts";

type Availability = Partial<CliSkillAvailability>;

/**
 * Lists built-in skills, then integrations, then custom skills. A user's custom skill replaces the
 * organisation's with the same id.
 */
export function buildSkillCatalog(
  sources: {
    readonly activeIntegrations?: Availability | undefined;
    readonly orgCustomAgentSkills?: readonly CustomAgentSkillRecord[] | undefined;
    readonly userCustomAgentSkills?: readonly CustomAgentSkillRecord[] | undefined;
  } = {},
): SkillCatalogEntry[] {
  const { activeIntegrations, orgCustomAgentSkills = [], userCustomAgentSkills = [] } = sources;
  const customEntries = [
    ...orgCustomAgentSkills.map((skill) => customEntry(skill, "org-custom")),
    ...userCustomAgentSkills.map((skill) => customEntry(skill, "user-custom")),
  ];
  return [
    ...catalogBuiltInSkillIds().map((id) => shippedEntry(id, "builtin")),
    ...activeIntegrationSkillIds(activeIntegrations).map((id) => shippedEntry(id, "integration")),
    ...new Map(customEntries.map((entry) => [entry.id, entry])).values(),
  ];
}

/** Skills that the preset or the chat asks for are only included if they are available. */
export function selectEnabledSkills(input: {
  readonly availableSkills: readonly { readonly id: string }[];
  readonly customSkills: readonly { readonly id: string }[];
  readonly enabledBuiltInSkills: readonly string[];
  readonly presetSystemPrompt?: string | undefined;
  readonly invokedSkillIds?: readonly string[] | undefined;
}): string[] {
  const availableIds = new Set(input.availableSkills.map(({ id }) => id));
  const mentionedIds = parseSkillMentions(input.presetSystemPrompt).map(({ id }) => id);
  return [
    ...new Set([
      ...input.enabledBuiltInSkills,
      ...input.customSkills.map(({ id }) => id),
      ...[...mentionedIds, ...(input.invokedSkillIds ?? [])].filter((id) => availableIds.has(id)),
    ]),
  ];
}

export function catalogBuiltInSkillIds(): string[] {
  return [...coreSkillIds, ...automationSkillIds];
}

export function activeIntegrationSkillIds(availability: Availability = {}): string[] {
  return integrationSkillIds.filter((id) => availability[skillAvailabilityKey(id)] === true);
}

/** Unlike the catalogue, this has Slack before Notion. */
const ENABLING_ORDER = ["lark", "looker", "metabase", "slack", "notion", "kelto-org-email"];

/**
 * The automation skill is not included, because only a mention in the preset or the chat enables
 * it.
 */
export function enabledBuiltInSkillIds(availability: Availability): string[] {
  const activeIds = activeIntegrationSkillIds(availability);
  return [...coreSkillIds, ...ENABLING_ORDER.filter((id) => activeIds.includes(id))];
}

function shippedEntry(id: string, source: SkillSource): SkillCatalogEntry {
  const catalogGroup = skillCatalogGroups.get(id);
  return { ...entry(id, source, skillDescription(id)), ...(catalogGroup && { catalogGroup }) };
}

function customEntry(skill: CustomAgentSkillRecord, source: SkillSource): SkillCatalogEntry {
  return {
    ...entry(skill.id, source, skill.description),
    invocationMode: skillInvocationMode(skill),
  };
}

function entry(id: string, source: SkillSource, description?: string): SkillCatalogEntry {
  return {
    id,
    name: skillDisplayName(id),
    ...(description !== undefined && { description }),
    source,
  };
}
