/**
 * The Markdown files in `texts/`, from which an agent's prompts are put together. A bundle has a
 * copy of that folder beside it. Places for values are written `[[name]]`, because the texts
 * themselves use every other kind of bracket.
 */
import { readFileSync } from "node:fs";

/** The text of one file, without its last line break. */
export function readText(name: string): string {
  return readFileSync(new URL(`./texts/${name}.md`, import.meta.url), "utf8").trimEnd();
}

/** One pass and a function: a value may itself hold `$&` or `[[name]]` and stays as it is. */
export function fillText(text: string, values: Readonly<Record<string, string>>): string {
  return text.replace(/\[\[(\w+)\]\]/g, (place, name: string) => {
    const value = values[name];
    if (value === undefined) throw new Error(`No value for ${place}`);
    return value;
  });
}
