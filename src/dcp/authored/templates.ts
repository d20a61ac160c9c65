/**
 * Fills in templates, which contain placeholders such as `{{input.id}}`. Any other text in braces,
 * also with extra spaces, stays as it is.
 */
import { isPlainRecord } from "../../base/untyped-values.ts";
import { type JsonObject, ownMember } from "./json-object.ts";

export interface TemplateScopes {
  /** The input after normalization. */
  readonly input: JsonObject;
  readonly secret?: Readonly<Record<string, string>>;
  /** The current page, cursor or offset. */
  readonly page?: JsonObject;
}

const PLACEHOLDER = /\{\{(input|secret|page)\.([A-Za-z_][A-Za-z0-9_]*)\}\}/;
const ALL_PLACEHOLDERS = new RegExp(PLACEHOLDER, "g");
const LONE_PLACEHOLDER = new RegExp(`^${PLACEHOLDER.source}$`);

/** Replaces all placeholders with their values. Missing values become empty. */
export function renderAuthoredTemplate(template: string, scopes: TemplateScopes): string {
  return template.replace(ALL_PLACEHOLDERS, (_, scope: keyof TemplateScopes, name: string) =>
    textForm(lookUp(scopes, scope, name)),
  );
}

/**
 * Replaces placeholders in all strings of a body. A string that is only a placeholder becomes the
 * value itself, for instance a number.
 */
export function renderAuthoredBody(template: unknown, scopes: TemplateScopes): unknown {
  if (typeof template === "string") {
    const [, scope, name] = LONE_PLACEHOLDER.exec(template) ?? [];
    return name === undefined
      ? renderAuthoredTemplate(template, scopes)
      : lookUp(scopes, scope as keyof TemplateScopes, name);
  }
  if (Array.isArray(template)) return template.map((item) => renderAuthoredBody(item, scopes));
  if (!isPlainRecord(template)) return template;
  return Object.fromEntries(
    Object.entries(template).map(([name, member]) => [name, renderAuthoredBody(member, scopes)]),
  );
}

/** Returns the text before the first placeholder. */
export function fixedTextOf(template: string): string {
  return template.split(PLACEHOLDER, 1)[0]!;
}

function lookUp(scopes: TemplateScopes, scope: keyof TemplateScopes, name: string): unknown {
  return ownMember(scopes[scope] ?? {}, name);
}

function textForm(value: unknown): string {
  if (value === undefined || value === null) return "";
  if (Array.isArray(value)) return value.map(textForm).join();
  // Does not call `toString`, since an object in the input can have a member of that name.
  return typeof value === "object" ? "[object Object]" : String(value as string | number | boolean);
}
