/** The functions and operators of StarRocks that match texts against patterns. */
import type { FunctionEntry } from "../format.ts";

/**
 * Feeds the StarRocks catalog with its pattern matching entries, each pairing reference text with
 * an insertable snippet. LIKE must fit the whole text, so 'hello' needs 'he%' and not 'he', while
 * REGEXP is content with a match anywhere, such as the 12 in 'ab12'. In snippets, $1, $2 and so on
 * are the stops to fill in, and $0 is where the cursor ends. Patterns sit inside quotes already,
 * whereas the text stays bare so that a column fits. The optional max_split of REGEXP_SPLIT
 * appears in the signature but not in the snippet. Only REGEXP_EXTRACT carries a docPath, so that
 * field may be left out.
 */
export const likePredicateFunctions: readonly FunctionEntry[] = [
  {
    name: "LIKE",
    signature: "expr LIKE pattern -> BOOLEAN",
    description:
      "Tells whether a whole text fits a pattern in which % stands for any characters and _ for one.",
    example: "SELECT 'hello' LIKE 'he%'; -- 1",
    snippet: "$1 LIKE '$2'$0",
  },
  {
    name: "REGEXP",
    signature: "expr REGEXP pattern -> BOOLEAN",
    description: "Tells whether a regular expression matches anywhere in a text.",
    example: "SELECT 'ab12' REGEXP '[0-9]+'; -- 1",
    snippet: "$1 REGEXP '$2'$0",
  },
  {
    name: "REGEXP_COUNT",
    signature: "REGEXP_COUNT(str, pattern) -> INT",
    description: "Counts the matches of a regular expression in a text.",
    example: "SELECT REGEXP_COUNT('a1b22', '[0-9]+'); -- 2",
    snippet: "REGEXP_COUNT($1, '$2')$0",
  },
  {
    name: "REGEXP_EXTRACT",
    signature: "REGEXP_EXTRACT(str, pattern, group) -> VARCHAR",
    description:
      "Returns the numbered group of the first match of a regular expression, or an empty text.",
    example: "SELECT REGEXP_EXTRACT('a1b22', '([0-9]+)', 1); -- 1",
    snippet: "REGEXP_EXTRACT($1, '$2', $3)$0",
    docPath: "string-functions/regexp_extract",
  },
  {
    name: "REGEXP_EXTRACT_ALL",
    signature: "REGEXP_EXTRACT_ALL(str, pattern, group) -> ARRAY<VARCHAR>",
    description: "Returns the numbered group of each match of a regular expression as an array.",
    example: "SELECT REGEXP_EXTRACT_ALL('a1b22', '([0-9]+)', 1); -- [\"1\",\"22\"]",
    snippet: "REGEXP_EXTRACT_ALL($1, '$2', $3)$0",
  },
  {
    name: "REGEXP_REPLACE",
    signature: "REGEXP_REPLACE(str, pattern, replacement) -> VARCHAR",
    description: "Replaces every match of a regular expression in a text.",
    example: "SELECT REGEXP_REPLACE('a1b22', '[0-9]+', '_'); -- a_b_",
    snippet: "REGEXP_REPLACE($1, '$2', '$3')$0",
  },
  {
    name: "REGEXP_SPLIT",
    signature: "REGEXP_SPLIT(str, pattern[, max_split]) -> ARRAY<VARCHAR>",
    description:
      "Cuts a text at each match of a regular expression and returns the pieces as an array.",
    example: 'SELECT REGEXP_SPLIT(\'a1b22c\', \'[0-9]+\'); -- ["a","b","c"]',
    snippet: "REGEXP_SPLIT($1, '$2')$0",
  },
];
