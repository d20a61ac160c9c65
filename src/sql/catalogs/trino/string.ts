/** The string functions of Trino. */
import type { FunctionEntry } from "../format.ts";

/**
 * In the snippets, $1, $2 and so on are the stops that the cursor visits in order, and $0 is where
 * it ends, after the closing parenthesis. A stop inside quotes takes bare text: typing a comma at
 * the second stop of SPLIT gives ','. A stop without quotes takes an expression, such as a column
 * or a quoted literal. POSITION and STRPOS both find 'l' in 'hello' at 3, but take their operands
 * in opposite order, so their stops cannot be copied from one to the other. Of the examples,
 * SUBSTR gives 'ell', SPLIT_PART 'b', LPAD '007', LEVENSHTEIN_DISTANCE 3 and HAMMING_DISTANCE 1.
 */
export const stringFunctions: readonly FunctionEntry[] = [
  {
    name: "CONCAT",
    signature: "CONCAT(string1, string2, ...) -> varchar",
    description: "Joins its arguments into one text, or gives NULL when any of them is NULL.",
    example: "SELECT CONCAT('data', 'base')",
    snippet: "CONCAT($1, $2)$0",
  },
  {
    name: "CONCAT_WS",
    signature: "CONCAT_WS(separator, string1, string2, ...) -> varchar",
    description: "Joins the other arguments with the separator between them, skipping NULLs.",
    example: "SELECT CONCAT_WS('-', 'a', 'b')",
    snippet: "CONCAT_WS('$1', $2, $3)$0",
  },
  {
    name: "SUBSTR",
    signature: "SUBSTR(string, start[, length]) -> varchar",
    description:
      "Returns the part of a text that begins at a position counted from 1, or from the end when negative, and has the given length, or else runs to the end.",
    example: "SELECT SUBSTR('hello', 2, 3)",
    snippet: "SUBSTR($1, $2, $3)$0",
  },
  {
    name: "SUBSTRING",
    signature: "SUBSTRING(string, start[, length]) -> varchar",
    description:
      "Returns the part of a text that begins at a position counted from 1, or from the end when negative, and has the given length, or else runs to the end, like SUBSTR.",
    example: "SELECT SUBSTRING('hello', 2, 3)",
    snippet: "SUBSTRING($1, $2, $3)$0",
  },
  {
    name: "TRIM",
    signature: "TRIM(string) -> varchar",
    description: "Removes white space from both ends of a text.",
    example: "SELECT TRIM('  hello  ')",
    snippet: "TRIM($1)$0",
  },
  {
    name: "LTRIM",
    signature: "LTRIM(string) -> varchar",
    description: "Removes white space from the start of a text.",
    example: "SELECT LTRIM('  hello  ')",
    snippet: "LTRIM($1)$0",
  },
  {
    name: "RTRIM",
    signature: "RTRIM(string) -> varchar",
    description: "Removes white space from the end of a text.",
    example: "SELECT RTRIM('  hello  ')",
    snippet: "RTRIM($1)$0",
  },
  {
    name: "SPLIT",
    signature: "SPLIT(string, delimiter) -> array(varchar)",
    description: "Cuts a text at each delimiter and returns the pieces as an array.",
    example: "SELECT SPLIT('a,b,c', ',')",
    snippet: "SPLIT($1, '$2')$0",
  },
  {
    name: "SPLIT_PART",
    signature: "SPLIT_PART(string, delimiter, index) -> varchar",
    description:
      "Cuts a text at each delimiter and returns one piece, counted from 1, or NULL when there are fewer pieces.",
    example: "SELECT SPLIT_PART('a,b,c', ',', 2)",
    snippet: "SPLIT_PART($1, '$2', $3)$0",
  },
  {
    name: "LOWER",
    signature: "LOWER(string) -> varchar",
    description: "Converts all letters of a text to lower case.",
    example: "SELECT LOWER('Hello')",
    snippet: "LOWER($1)$0",
  },
  {
    name: "UPPER",
    signature: "UPPER(string) -> varchar",
    description: "Converts all letters of a text to upper case.",
    example: "SELECT UPPER('Hello')",
    snippet: "UPPER($1)$0",
  },
  {
    name: "LENGTH",
    signature: "LENGTH(string) -> bigint",
    description: "Returns the number of characters in a text.",
    example: "SELECT LENGTH('hello')",
    snippet: "LENGTH($1)$0",
  },
  {
    name: "REPLACE",
    signature: "REPLACE(string, search[, replacement]) -> varchar",
    description:
      "Replaces every occurrence of the search text, or without a replacement removes it.",
    example: "SELECT REPLACE('a-b-c', '-', '+')",
    snippet: "REPLACE($1, '$2', '$3')$0",
  },
  {
    name: "REVERSE",
    signature: "REVERSE(string) -> varchar",
    description: "Returns the characters of a text in reverse order.",
    example: "SELECT REVERSE('abc')",
    snippet: "REVERSE($1)$0",
  },
  {
    name: "LPAD",
    signature: "LPAD(string, length, pad) -> varchar",
    description:
      "Fills a text on the left with the pad up to the length, and cuts a longer text down to it.",
    example: "SELECT LPAD('7', 3, '0')",
    snippet: "LPAD($1, $2, '$3')$0",
  },
  {
    name: "RPAD",
    signature: "RPAD(string, length, pad) -> varchar",
    description:
      "Fills a text on the right with the pad up to the length, and cuts a longer text down to it.",
    example: "SELECT RPAD('7', 3, '0')",
    snippet: "RPAD($1, $2, '$3')$0",
  },
  {
    name: "POSITION",
    signature: "POSITION(substring IN string) -> bigint",
    description: "Returns where the substring first occurs, counted from 1, or 0 when it does not.",
    example: "SELECT POSITION('l' IN 'hello')",
    snippet: "POSITION('$1' IN $2)$0",
  },
  {
    name: "STRPOS",
    signature: "STRPOS(string, substring) -> bigint",
    description: "Returns where the substring first occurs, counted from 1, or 0 when it does not.",
    example: "SELECT STRPOS('hello', 'l')",
    snippet: "STRPOS($1, '$2')$0",
  },
  {
    name: "CHR",
    signature: "CHR(code) -> varchar",
    description: "Returns the character with the given code point.",
    example: "SELECT CHR(65)",
    snippet: "CHR($1)$0",
  },
  {
    name: "CODEPOINT",
    signature: "CODEPOINT(string) -> integer",
    description: "Returns the Unicode code point of a text of exactly one character.",
    example: "SELECT CODEPOINT('A')",
    snippet: "CODEPOINT($1)$0",
  },
  {
    name: "STARTS_WITH",
    signature: "STARTS_WITH(string, prefix) -> boolean",
    description: "Tells whether a text begins with another.",
    example: "SELECT STARTS_WITH('hello', 'he')",
    snippet: "STARTS_WITH($1, '$2')$0",
  },
  {
    name: "LEVENSHTEIN_DISTANCE",
    signature: "LEVENSHTEIN_DISTANCE(string1, string2) -> bigint",
    description:
      "Counts the insertions, deletions and replacements of characters that turn one text into the other.",
    example: "SELECT LEVENSHTEIN_DISTANCE('kitten', 'sitting')",
    snippet: "LEVENSHTEIN_DISTANCE($1, $2)$0",
  },
  {
    name: "HAMMING_DISTANCE",
    signature: "HAMMING_DISTANCE(string1, string2) -> bigint",
    description: "Counts the positions at which two texts of equal length differ.",
    example: "SELECT HAMMING_DISTANCE('cold', 'cord')",
    snippet: "HAMMING_DISTANCE($1, $2)$0",
  },
];
