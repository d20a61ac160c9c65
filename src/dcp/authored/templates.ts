/**
 * Templates hold placeholders such as `{{input.id}}`. There is no white space inside; any other
 * text between braces is ordinary text.
 */
import { isPlainRecord } from "../../base/untyped-values.ts";
import { type JsonObject, ownMember } from "./json-object.ts";

export interface TemplateScopes {
  /** The normalised input. */
  readonly input: JsonObject;
  readonly secret?: Readonly<Record<string, string>>;
  /** Where the run stands in the pages of the source. */
  readonly page?: JsonObject;
}

const PLACEHOLDER = /\{\{(input|secret|page)\.([A-Za-z_][A-Za-z0-9_]*)\}\}/;
const ALL_PLACEHOLDERS = new RegExp(PLACEHOLDER, "g");
const LONE_PLACEHOLDER = new RegExp(`^${PLACEHOLDER.source}$`);

/** Absent values leave nothing behind. */
export function renderAuthoredTemplate(template: string, scopes: TemplateScopes): string {
  return template.replace(ALL_PLACEHOLDERS, (_, scope: keyof TemplateScopes, name: string) =>
    textForm(lookUp(scopes, scope, name)),
  );
}

/** A text that is nothing but a placeholder becomes the value itself, with its own type. */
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

/** What stands before the first placeholder. */
export function fixedTextOf(template: string): string {
  return template.split(PLACEHOLDER, 1)[0]!;
}

function lookUp(scopes: TemplateScopes, scope: keyof TemplateScopes, name: string): unknown {
  return ownMember(scopes[scope] ?? {}, name);
}

function textForm(value: unknown): string {
  if (value === undefined || value === null) return "";
  if (Array.isArray(value)) return value.map(textForm).join();
  // An object's own `toString` must not be called: it is data.
  return typeof value === "object" ? "[object Object]" : String(value as string | number | boolean);
}
