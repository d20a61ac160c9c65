/** The string functions of Amazon Redshift. */
import type { FunctionEntry } from "../format.ts";

/**
 * Supplies the text functions as data, with synonyms such as LEN and TEXTLEN as separate entries
 * so that each name can be found. Argument order matters when editing a snippet: CHARINDEX takes
 * the substring first and STRPOS takes it second, though both examples give 3. Optional arguments
 * are mostly left out, but LPAD, RPAD and SUBSTRING offer theirs as $3. Page names follow no
 * single pattern: REGEXP_COUNT has no r_ prefix, crc32-function is in lower case, and RIGHT and
 * RPAD point to the pages of LEFT and LPAD. In the TRANSLATE example e becomes i and each l
 * becomes p, turning hello into hippo.
 */
export const stringFunctions: readonly FunctionEntry[] = [
  {
    name: "ASCII",
    signature: "ASCII(string) -> INTEGER",
    description: "Returns the numeric code of the first character.",
    example: "SELECT ASCII('A'); -- 65",
    snippet: "ASCII($1)$0",
  },
  {
    name: "BPCHARCMP",
    signature: "BPCHARCMP(string1, string2) -> INTEGER",
    description:
      "Compares two texts and returns -1, 0 or 1 when the first sorts before the second, equals it or sorts after it.",
    example: "SELECT BPCHARCMP('a', 'b'); -- -1",
    snippet: "BPCHARCMP($1, $2)$0",
  },
  {
    name: "BTRIM",
    signature: "BTRIM(string[, characters]) -> VARCHAR",
    description: "Removes blanks, or any of the given characters, from both ends of a text.",
    example: "SELECT BTRIM('  hello  ')",
    snippet: "BTRIM($1)$0",
  },
  {
    name: "BTTEXT_PATTERN_CMP",
    signature: "BTTEXT_PATTERN_CMP(string1, string2) -> INTEGER",
    description:
      "Compares two texts and returns -1, 0 or 1 when the first sorts before the second, equals it or sorts after it. Another name for BPCHARCMP.",
    example: "SELECT BTTEXT_PATTERN_CMP('a', 'b'); -- -1",
    snippet: "BTTEXT_PATTERN_CMP($1, $2)$0",
  },
  {
    name: "CHAR_LENGTH",
    signature: "CHAR_LENGTH(string) -> INTEGER",
    description: "Returns the number of characters in a text.",
    example: "SELECT CHAR_LENGTH('hello'); -- 5",
    snippet: "CHAR_LENGTH($1)$0",
  },
  {
    name: "CHARACTER_LENGTH",
    signature: "CHARACTER_LENGTH(string) -> INTEGER",
    description: "Returns the number of characters in a text. Another name for CHAR_LENGTH.",
    example: "SELECT CHARACTER_LENGTH('hello'); -- 5",
    snippet: "CHARACTER_LENGTH($1)$0",
  },
  {
    name: "CHARINDEX",
    signature: "CHARINDEX('substring', string) -> INTEGER",
    description:
      "Returns the character at which the substring first occurs, counted from 1, or 0 when it does not.",
    example: "SELECT CHARINDEX('l', 'hello'); -- 3",
    snippet: "CHARINDEX('$1', $2)$0",
  },
  {
    name: "CHR",
    signature: "CHR(code) -> CHAR",
    description: "Returns the character with the given ASCII code, or NULL when there is none.",
    example: "SELECT CHR(65); -- A",
    snippet: "CHR($1)$0",
  },
  {
    name: "COLLATE",
    signature: "COLLATE(string, 'collation') -> VARCHAR",
    description:
      "Makes a text compare as 'case_sensitive' or 'case_insensitive', whatever its column says.",
    example: "SELECT COLLATE(region, 'case_insensitive') FROM orders",
    snippet: "COLLATE($1, '$2')$0",
  },
  {
    name: "CONCAT",
    signature: "CONCAT(string1, string2) -> VARCHAR",
    description: "Joins exactly two texts; the result is NULL when either is.",
    example: "SELECT CONCAT('data', 'base'); -- database",
    snippet: "CONCAT($1, $2)$0",
  },
  {
    name: "CRC32",
    signature: "CRC32(string) -> VARCHAR",
    description: "Returns the CRC-32C checksum of a text as 8 hexadecimal digits.",
    example: "SELECT CRC32('hello')",
    snippet: "CRC32($1)$0",
    docPath: "crc32-function",
  },
  {
    name: "DIFFERENCE",
    signature: "DIFFERENCE(string1, string2) -> INTEGER",
    description: "Compares the SOUNDEX codes of two texts, from 0 (unlike) to 4 (alike).",
    example: "SELECT DIFFERENCE('Robert', 'Rupert'); -- 4",
    snippet: "DIFFERENCE($1, $2)$0",
    docPath: "DIFFERENCE",
  },
  {
    name: "INITCAP",
    signature: "INITCAP(string) -> VARCHAR",
    description: "Writes the first letter of each word in upper case and the rest in lower case.",
    example: "SELECT INITCAP('hello world'); -- Hello World",
    snippet: "INITCAP($1)$0",
  },
  {
    name: "LEFT",
    signature: "LEFT(string, count) -> VARCHAR",
    description: "Returns the given number of characters from the start of a text.",
    example: "SELECT LEFT('hello', 2); -- he",
    snippet: "LEFT($1, $2)$0",
  },
  {
    name: "RIGHT",
    signature: "RIGHT(string, count) -> VARCHAR",
    description: "Returns the given number of characters from the end of a text.",
    example: "SELECT RIGHT('hello', 2); -- lo",
    snippet: "RIGHT($1, $2)$0",
    docPath: "r_LEFT",
  },
  {
    name: "LEN",
    signature: "LEN(string) -> INTEGER",
    description:
      "Returns the number of characters in a text. Trailing blanks count in a VARCHAR, but not in a CHAR.",
    example: "SELECT LEN('hello'); -- 5",
    snippet: "LEN($1)$0",
  },
  {
    name: "LENGTH",
    signature: "LENGTH(string) -> INTEGER",
    description: "Returns the number of characters in a text.",
    example: "SELECT LENGTH('hello'); -- 5",
    snippet: "LENGTH($1)$0",
  },
  {
    name: "LOWER",
    signature: "LOWER(string) -> VARCHAR",
    description: "Converts all letters of a text to lower case.",
    example: "SELECT LOWER('Hello'); -- hello",
    snippet: "LOWER($1)$0",
  },
  {
    name: "LPAD",
    signature: "LPAD(string, length [, 'pad']) -> VARCHAR",
    description:
      "Fills a text on the left with blanks or the pad up to the length, and cuts a longer text down to it.",
    example: "SELECT LPAD('7', 3, '0'); -- 007",
    snippet: "LPAD($1, $2, '$3')$0",
  },
  {
    name: "RPAD",
    signature: "RPAD(string, length [, 'pad']) -> VARCHAR",
    description:
      "Fills a text on the right with blanks or the pad up to the length, and cuts a longer text down to it.",
    example: "SELECT RPAD('7', 3, '0'); -- 700",
    snippet: "RPAD($1, $2, '$3')$0",
    docPath: "r_LPAD",
  },
  {
    name: "LTRIM",
    signature: "LTRIM(string[, characters]) -> VARCHAR",
    description: "Removes blanks, or any of the given characters, from the start of a text.",
    example: "SELECT LTRIM('  hello  ')",
    snippet: "LTRIM($1)$0",
  },
  {
    name: "OCTETINDEX",
    signature: "OCTETINDEX('substring', string) -> INTEGER",
    description:
      "Returns the byte at which the substring first occurs, counted from 1, or 0 when it does not.",
    example: "SELECT OCTETINDEX('l', 'hello'); -- 3",
    snippet: "OCTETINDEX('$1', $2)$0",
    docPath: "OCTETINDEX",
  },
  {
    name: "OCTET_LENGTH",
    signature: "OCTET_LENGTH(string) -> INTEGER",
    description: "Returns the number of bytes that a text takes.",
    example: "SELECT OCTET_LENGTH('hello'); -- 5",
    snippet: "OCTET_LENGTH($1)$0",
  },
  {
    name: "POSITION",
    signature: "POSITION('substring' IN string) -> INTEGER",
    description: "Returns where the substring first occurs, counted from 1, or 0 when it does not.",
    example: "SELECT POSITION('l' IN 'hello'); -- 3",
    snippet: "POSITION('$1' IN $2)$0",
  },
  {
    name: "QUOTE_IDENT",
    signature: "QUOTE_IDENT(string) -> VARCHAR",
    description: "Puts a name in double quotes where SQL needs them, doubling those inside.",
    example: "SELECT QUOTE_IDENT('order date')",
    snippet: "QUOTE_IDENT($1)$0",
  },
  {
    name: "QUOTE_LITERAL",
    signature: "QUOTE_LITERAL(string) -> VARCHAR",
    description:
      "Writes a text as a SQL string literal, doubling the single quotes and backslashes inside.",
    example: "SELECT QUOTE_LITERAL('it''s')",
    snippet: "QUOTE_LITERAL($1)$0",
  },
  {
    name: "REGEXP_COUNT",
    signature: "REGEXP_COUNT(string, 'pattern' [, position [, 'parameters']]) -> INTEGER",
    description: "Counts the matches of a regular expression in a text.",
    example: "SELECT REGEXP_COUNT('a1b22', '[0-9]+'); -- 2",
    snippet: "REGEXP_COUNT($1, '$2')$0",
    docPath: "REGEXP_COUNT",
  },
  {
    name: "REGEXP_INSTR",
    signature:
      "REGEXP_INSTR(string, 'pattern' [, position [, occurrence [, option [, 'parameters']]]]) -> INTEGER",
    description:
      "Returns where a match of a regular expression begins, counted from 1, or 0 without one.",
    example: "SELECT REGEXP_INSTR('ab12', '[0-9]+'); -- 3",
    snippet: "REGEXP_INSTR($1, '$2')$0",
    docPath: "REGEXP_INSTR",
  },
  {
    name: "REGEXP_REPLACE",
    signature:
      "REGEXP_REPLACE(string, 'pattern' [, 'replacement' [, position [, 'parameters']]]) -> VARCHAR",
    description:
      "Replaces every match of a regular expression in a text, or without a replacement removes it.",
    example: "SELECT REGEXP_REPLACE('a1b22', '[0-9]+', '_'); -- a_b_",
    snippet: "REGEXP_REPLACE($1, '$2', '$3')$0",
    docPath: "REGEXP_REPLACE",
  },
  {
    name: "REGEXP_SUBSTR",
    signature:
      "REGEXP_SUBSTR(string, 'pattern' [, position [, occurrence [, 'parameters']]]) -> VARCHAR",
    description:
      "Returns the part of a text that matches a regular expression, or an empty text when none does.",
    example: "SELECT REGEXP_SUBSTR('ab12', '[0-9]+'); -- 12",
    snippet: "REGEXP_SUBSTR($1, '$2')$0",
    docPath: "REGEXP_SUBSTR",
  },
  {
    name: "REPEAT",
    signature: "REPEAT(string, count) -> VARCHAR",
    description: "Returns the text written the given number of times in a row.",
    example: "SELECT REPEAT('ab', 3); -- ababab",
    snippet: "REPEAT($1, $2)$0",
  },
  {
    name: "REPLACE",
    signature: "REPLACE(string, 'search', 'replacement') -> VARCHAR",
    description: "Replaces every occurrence of the search text.",
    example: "SELECT REPLACE('a-b-c', '-', '+'); -- a+b+c",
    snippet: "REPLACE($1, '$2', '$3')$0",
  },
  {
    name: "REPLICATE",
    signature: "REPLICATE(string, count) -> VARCHAR",
    description: "Returns the text written the given number of times in a row.",
    example: "SELECT REPLICATE('ab', 3); -- ababab",
    snippet: "REPLICATE($1, $2)$0",
  },
  {
    name: "REVERSE",
    signature: "REVERSE(string) -> VARCHAR",
    description: "Returns the characters of a text in reverse order.",
    example: "SELECT REVERSE('abc'); -- cba",
    snippet: "REVERSE($1)$0",
  },
  {
    name: "RTRIM",
    signature: "RTRIM(string[, characters]) -> VARCHAR",
    description: "Removes blanks, or any of the given characters, from the end of a text.",
    example: "SELECT RTRIM('  hello  ')",
    snippet: "RTRIM($1)$0",
  },
  {
    name: "SOUNDEX",
    signature: "SOUNDEX(string) -> VARCHAR",
    description:
      "Returns a four-character code that is the same for English words that sound alike.",
    example: "SELECT SOUNDEX('Robert'); -- R163",
    snippet: "SOUNDEX($1)$0",
    docPath: "SOUNDEX",
  },
  {
    name: "SPLIT_PART",
    signature: "SPLIT_PART(string, 'delimiter', index) -> VARCHAR",
    description:
      "Cuts a text at each delimiter and returns one piece, counted from 1, or an empty text when there are fewer pieces.",
    example: "SELECT SPLIT_PART('a,b,c', ',', 2); -- b",
    snippet: "SPLIT_PART($1, '$2', $3)$0",
    docPath: "SPLIT_PART",
  },
  {
    name: "STRPOS",
    signature: "STRPOS(string, 'substring') -> INTEGER",
    description: "Returns where the substring first occurs, counted from 1, or 0 when it does not.",
    example: "SELECT STRPOS('hello', 'l'); -- 3",
    snippet: "STRPOS($1, '$2')$0",
  },
  {
    name: "STRTOL",
    signature: "STRTOL(string, base) -> BIGINT",
    description: "Reads an integer from its digits in a base from 2 to 36.",
    example: "SELECT STRTOL('ff', 16); -- 255",
    snippet: "STRTOL($1, $2)$0",
  },
  {
    name: "SUBSTRING",
    signature: "SUBSTRING(string, start[, length]) -> VARCHAR",
    description:
      "Returns the part of a text that begins at a position counted from 1 and has the given length, or else runs to the end.",
    example: "SELECT SUBSTRING('hello', 2, 3); -- ell",
    snippet: "SUBSTRING($1, $2, $3)$0",
  },
  {
    name: "TEXTLEN",
    signature: "TEXTLEN(string) -> INTEGER",
    description: "Returns the number of characters in a text. Another name for LEN.",
    example: "SELECT TEXTLEN('hello'); -- 5",
    snippet: "TEXTLEN($1)$0",
  },
  {
    name: "TRANSLATE",
    signature: "TRANSLATE(string, 'from', 'to') -> VARCHAR",
    description:
      "Replaces each character found in the first list by the one at the same place in the second. One without a partner there is removed.",
    example: "SELECT TRANSLATE('hello', 'el', 'ip'); -- hippo",
    snippet: "TRANSLATE($1, '$2', '$3')$0",
  },
  {
    name: "TRIM",
    signature: "TRIM([BOTH | LEADING | TRAILING] [characters FROM] string) -> VARCHAR",
    description:
      "Removes blanks, or any of the given characters, from both ends of a text, or with LEADING or TRAILING from one.",
    example: "SELECT TRIM('  hello  ')",
    snippet: "TRIM($1)$0",
  },
  {
    name: "UPPER",
    signature: "UPPER(string) -> VARCHAR",
    description: "Converts all letters of a text to upper case.",
    example: "SELECT UPPER('Hello'); -- HELLO",
    snippet: "UPPER($1)$0",
  },
];
