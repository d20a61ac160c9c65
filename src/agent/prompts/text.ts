/**
 * Reads the Markdown files in `texts/`, from which an agent's prompts are built. The build copies
 * that folder beside the bundled code. Placeholders are written `[[name]]`, because the texts
 * themselves use every other kind of bracket.
 */
import { readFileSync } from "node:fs";

/** Returns the text of one file, without its last line break. */
export function readText(name: string): string {
  return readFileSync(new URL(`./texts/${name}.md`, import.meta.url), "utf8").trimEnd();
}

/**
 * Fills all placeholders in one pass. A value that itself contains `$&` or `[[name]]` stays
 * unchanged.
 */
export function fillText(text: string, values: Readonly<Record<string, string>>): string {
  return text.replace(/\[\[(\w+)\]\]/g, (place, name: string) => {
    const value = values[name];
    if (value === undefined) throw new Error(`No value for ${place}`);
    return value;
  });
}
