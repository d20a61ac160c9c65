/** Finds the skills that a text mentions as `$skill-id`. Markdown code is ignored. */
import { resolveSkillAlias, skillDisplayName } from "./skill-descriptions.ts";
import type { SkillMention } from "./skill-records.ts";

/** `$plan.` mentions a skill; `$plan_b`, `$planB` and `$plan.md` do not. */
const MENTION = /(?<![\w-])\$[a-z0-9][a-z0-9-]{0,63}(?![\w-]|\.[A-Za-z0-9-])/g;
const CODE_SPAN = /(```[\s\S]*?```|~~~[\s\S]*?~~~|`[^`\n]*`)/g;

/** Returns each mentioned skill once, with its current id, in the order of the first mentions. */
export function parseSkillMentions(
  texts: string | undefined | readonly (string | null | undefined)[],
): SkillMention[] {
  const mentions = [texts]
    .flat()
    .flatMap((text) => text?.replace(CODE_SPAN, " ").match(MENTION) ?? []);
  const ids = new Set(mentions.map((mention) => resolveSkillAlias(mention.slice(1))));
  return Array.from(ids, (id) => ({ id, displayName: skillDisplayName(id) }));
}

/** Presets saved long ago still ask for the e-mail skill by its retired id. */
export function rewriteLegacySkillMentions(text: string): string {
  const rewrite = (mention: string) => (mention === "$kelto-email" ? "$kelto-org-email" : mention);
  // `split` also returns the code spans, at the odd indexes. They stay unchanged.
  return text
    .split(CODE_SPAN)
    .map((piece, index) => (index % 2 === 0 ? piece.replace(MENTION, rewrite) : piece))
    .join("");
}
