/**
 * The built-in agent skills, and the rules for custom skills. The id of a built-in skill is also
 * the name of its folder in the application.
 */
import { Either, ParseResult, Schema, type SchemaAST } from "effect";
import { absent, trimmedText } from "../../agent-rpc/records/fields.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";

export const coreSkillIds = [
  "conversion-analysis",
  "data-connector-protocol",
  "forecasting",
  "growth-accounting",
  "plan",
  "product-analytics",
  "kelto-artifacts",
  "kelto-dataset",
  "kelto-docs",
  "kelto-flow",
  "kelto-metrics",
  "kelto-node",
  "kelto-query",
  "kelto-triggers",
  "kelto-visualization",
  "xmr-analysis",
] as const;
export const automationSkillIds = ["kelto-automations"] as const;
export const integrationSkillIds = [
  "lark",
  "looker",
  "metabase",
  "notion",
  "slack",
  "kelto-org-email",
] as const;
/** No agent gets these skills or Amplitude's, but custom skills may not use their ids. */
export const connectorSkillIds = ["hubspot", "netsuite"] as const;
export const amplitudeSkillIds = ["amplitude"] as const;

export const allBuiltInSkillIds = [
  ...coreSkillIds,
  ...automationSkillIds,
  ...integrationSkillIds,
  ...connectorSkillIds,
  ...amplitudeSkillIds,
] as const;
export type BuiltInSkillId = (typeof allBuiltInSkillIds)[number];

export const SkillCatalogGroup = Schema.Literal("general", "kelto", "apps");
export type SkillCatalogGroup = typeof SkillCatalogGroup.Type;

// Maps, not objects: a custom skill may have the id "constructor", which every object has as a key.
export const skillCatalogGroups: ReadonlyMap<string, SkillCatalogGroup> = new Map<
  BuiltInSkillId,
  SkillCatalogGroup
>([
  ["conversion-analysis", "general"],
  ["data-connector-protocol", "kelto"],
  ["forecasting", "general"],
  ["growth-accounting", "general"],
  ["plan", "general"],
  ["product-analytics", "general"],
  ["kelto-artifacts", "kelto"],
  ["kelto-dataset", "kelto"],
  ["kelto-docs", "kelto"],
  ["kelto-flow", "kelto"],
  ["kelto-metrics", "kelto"],
  ["kelto-node", "kelto"],
  ["kelto-query", "kelto"],
  ["kelto-triggers", "kelto"],
  ["kelto-visualization", "kelto"],
  ["xmr-analysis", "general"],
  ["kelto-automations", "kelto"],
  ["lark", "apps"],
  ["looker", "apps"],
  ["metabase", "apps"],
  ["notion", "apps"],
  ["slack", "apps"],
  ["kelto-org-email", "apps"],
  ["hubspot", "apps"],
  ["netsuite", "apps"],
  ["amplitude", "apps"],
]);

export const skillDisplayNames: ReadonlyMap<string, string> = new Map<BuiltInSkillId, string>([
  ["conversion-analysis", "Conversion Analysis"],
  ["data-connector-protocol", "Data Connector"],
  ["forecasting", "Forecasting"],
  ["growth-accounting", "Growth Accounting"],
  ["plan", "Plan"],
  ["product-analytics", "Product Analytics"],
  ["kelto-artifacts", "Kelto Artifacts"],
  ["kelto-dataset", "Kelto Dataset"],
  ["kelto-docs", "Kelto Docs"],
  ["kelto-flow", "Kelto Flow"],
  ["kelto-metrics", "Kelto Metrics"],
  ["kelto-node", "Kelto Node"],
  ["kelto-query", "Kelto Query"],
  ["kelto-triggers", "Kelto Triggers"],
  ["kelto-visualization", "Kelto Visualization"],
  ["xmr-analysis", "XMR Analysis"],
  ["kelto-automations", "Kelto Automations"],
  ["lark", "Lark"],
  ["looker", "Looker"],
  ["metabase", "Metabase"],
  ["notion", "Notion"],
  ["slack", "Slack"],
  ["kelto-org-email", "Organization Email Drafts"],
  ["hubspot", "HubSpot"],
  ["netsuite", "NetSuite"],
]);

/** Retired ids, which still stand for a current skill. */
export const skillIdAliases: ReadonlyMap<string, BuiltInSkillId> = new Map([
  ["kelto-kapp", "kelto-artifacts"],
  ["kelto-element-tree", "kelto-artifacts"],
  ["kelto-email", "kelto-org-email"],
]);

/** No custom skill may take one of these ids. */
export const reservedSkillIds: ReadonlySet<string> = new Set([
  ...allBuiltInSkillIds,
  ...skillIdAliases.keys(),
]);

/** The built-in commands of the chat composer. */
export const reservedCommandIds: ReadonlySet<string> = new Set(["model", "database"]);

export function isReservedCommandId(id: string): boolean {
  return reservedCommandIds.has(id);
}

/** The key of `CliSkillAvailability` that says whether an integration's skill can be used. */
export function skillAvailabilityKey<Id extends string>(id: Id): SkillAvailabilityKey<Id> {
  return (id === "kelto-org-email" ? "kelto-email" : id) as SkillAvailabilityKey<Id>;
}
type SkillAvailabilityKey<Id extends string> = Id extends "kelto-org-email" ? "kelto-email" : Id;

export const SkillInvocationMode = Schema.Literal("skill", "command");
export type SkillInvocationMode = typeof SkillInvocationMode.Type;

export function skillInvocationMode(skill: {
  readonly invocationMode?: SkillInvocationMode | undefined;
}): SkillInvocationMode {
  return skill.invocationMode ?? "skill";
}

export const skillIdPattern = /^[a-z0-9][a-z0-9-]{0,63}$/;

/** Reports all problems, not only the first, because a person corrects these records. */
const everyProblem = { parseOptions: { errors: "all" } } as const;

const SkillId = trimmedText(64).pipe(
  Schema.pattern(skillIdPattern, {
    message: () => "Skill IDs must be kebab-case (lowercase letters, numbers, and hyphens).",
  }),
);

export const CustomAgentSkill = Schema.Struct({
  id: SkillId.pipe(
    Schema.filter((id) => !reservedSkillIds.has(id), {
      message: () => "Skill ID collides with a built-in skill.",
    }),
  ),
  description: Schema.optionalWith(Schema.Trim, absent),
  content: trimmedText(25_000),
  invocationMode: Schema.optionalWith(SkillInvocationMode, absent),
}).pipe(withRule(reservedCommandId));
export type CustomAgentSkill = typeof CustomAgentSkill.Type;

export const CustomAgentSkills = Schema.Array(CustomAgentSkill).pipe(
  Schema.maxItems(50),
  withRule(repeatedIds),
);
export type CustomAgentSkills = typeof CustomAgentSkills.Type;

export const SkillSource = Schema.Literal("builtin", "integration", "user-custom", "org-custom");
export type SkillSource = typeof SkillSource.Type;

/** A skill in the catalogue of one agent. */
export const SkillCatalogEntry = Schema.Struct({
  id: SkillId,
  name: trimmedText(120),
  description: Schema.optionalWith(Schema.Trim, absent),
  source: SkillSource,
  /** Set for built-in and integration skills. */
  catalogGroup: Schema.optionalWith(SkillCatalogGroup, absent),
  /** Set for custom skills. */
  invocationMode: Schema.optionalWith(SkillInvocationMode, absent),
}).annotations(everyProblem);
export type SkillCatalogEntry = typeof SkillCatalogEntry.Type;

/** A skill that a request or a text names. */
export const SkillMention = Schema.Struct({
  id: trimmedText(64),
  displayName: trimmedText(128),
}).annotations(everyProblem);
export type SkillMention = typeof SkillMention.Type;

export const SkillMentions = Schema.Array(SkillMention)
  .pipe(Schema.maxItems(50))
  .annotations(everyProblem);
export type SkillMentions = typeof SkillMentions.Type;

/** Returns the problems that one check finds. The value can be invalid in other ways too. */
type Rule = (value: unknown) => Schema.FilterIssue[];

/**
 * Adds a rule that also runs if some fields are invalid, so that all problems are reported at once.
 * A schema filter would run only if all fields are valid.
 */
function withRule(rule: Rule) {
  return <A, I>(schema: Schema.Schema<A, I>): Schema.Schema<A, I> => {
    const checked =
      <Out>(
        parse: (
          value: unknown,
          options: SchemaAST.ParseOptions,
        ) => Either.Either<Out, ParseResult.ParseIssue>,
      ): ParseResult.DeclarationDecodeUnknown<Out, never> =>
      (value, options, ast) => {
        const parsed = parse(value, { ...options, errors: "all" });
        const [first, ...more] = [
          ...(Either.isLeft(parsed) ? [parsed.left] : []),
          ...rule(value).map(
            ({ path, message }) =>
              new ParseResult.Pointer(
                path as ParseResult.Path,
                value,
                new ParseResult.Type(ast, value, message),
              ),
          ),
        ];
        return first === undefined
          ? parsed
          : Either.left(new ParseResult.Composite(ast, value, [first, ...more]));
      };
    return Schema.declare([schema], {
      decode: (inner) => checked(ParseResult.decodeUnknownEither(inner)),
      encode: (inner) => checked(ParseResult.encodeUnknownEither(inner)),
    });
  };
}

function reservedCommandId(skill: unknown): Schema.FilterIssue[] {
  const isCommand = isPlainRecord(skill) && skill["invocationMode"] === "command";
  return isCommand && isReservedCommandId(idOf(skill))
    ? [{ path: ["id"], message: "Command ID is reserved for a built-in composer command." }]
    : [];
}

function repeatedIds(skills: unknown): Schema.FilterIssue[] {
  const ids = Array.isArray(skills) ? skills.map(idOf) : [];
  return ids.flatMap((id, index) =>
    id !== "" && ids.indexOf(id) < index
      ? [{ path: [index, "id"], message: `Duplicate skill id: ${id}` }]
      : [],
  );
}

/** Returns the skill's id, or an empty text if it has none. */
function idOf(skill: unknown): string {
  return isPlainRecord(skill) && typeof skill["id"] === "string" ? skill["id"].trim() : "";
}
