/**
 * The patterns of `{{name}}` placeholders. Stored cache keys depend on these patterns, so all code
 * that reads placeholders must use them.
 */

const NAME = String.raw`([A-Za-z_]\w*)`;
const QUOTE = `['"]?`;

/** Returns the pattern of a placeholder whose content matches the pattern `inside`. */
export const placeholderPattern = (inside: string) => String.raw`\{\{\s*${inside}\s*\}\}`;

/** A placeholder in SQL. Its name may be quoted. */
export const IDENTIFIER_PLACEHOLDER = new RegExp(placeholderPattern(QUOTE + NAME + QUOTE), "g");
/** Like `IDENTIFIER_PLACEHOLDER`, but the name may also begin with a digit. */
export const WORD_PLACEHOLDER = new RegExp(
  placeholderPattern(String.raw`${QUOTE}(\w+)${QUOTE}`),
  "g",
);
/** A placeholder in the input of an external source. Its name must not be quoted. */
export const TEMPLATE = new RegExp(placeholderPattern(NAME), "g");
