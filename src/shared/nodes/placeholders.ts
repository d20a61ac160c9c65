/** How `{{name}}` is written. Stored cache keys depend on all readers agreeing on this frame. */

const NAME = String.raw`([A-Za-z_]\w*)`;
const QUOTE = `['"]?`;

/** The pattern of a placeholder with this pattern between its braces. */
export const placeholderPattern = (inside: string) => String.raw`\{\{\s*${inside}\s*\}\}`;

/** In SQL the name may stand in quotes. */
export const IDENTIFIER_PLACEHOLDER = new RegExp(placeholderPattern(QUOTE + NAME + QUOTE), "g");
/** The same, with a name that may also begin with a digit. */
export const WORD_PLACEHOLDER = new RegExp(
  placeholderPattern(String.raw`${QUOTE}(\w+)${QUOTE}`),
  "g",
);
/** In the input of an external source it may not stand in quotes. */
export const TEMPLATE = new RegExp(placeholderPattern(NAME), "g");
