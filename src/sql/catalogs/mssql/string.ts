/** The string functions of Microsoft SQL Server. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the text functions, where positions count from 1: CHARINDEX('l', 'hello') is 3, and
 * STUFF('hello', 2, 3, 'ipp') replaces "ell" and gives "hippo". LEN('hello ') is 5, but
 * DATALENGTH(N'hello') is 10, as these Unicode characters take two bytes each. Snippets put quotes
 * around arguments that are usually literals, such as a separator, and leave the searched text
 * bare so that a column fits. PATINDEX also supplies both % signs, and STRING_ESCAPE fills in
 * 'json'. QUOTENAME's 258 allows for 128 doubled characters and two brackets. LEFT and RIGHT are
 * also reserved keywords, so a name alone does not tell which is meant.
 */
export const stringFunctions: readonly FunctionEntry[] = [
  {
    name: "ASCII",
    signature: "ASCII(string) -> int",
    description: "Returns the numeric code of the first character.",
    example: "SELECT ASCII('A')",
    snippet: "ASCII($1)$0",
  },
  {
    name: "CHAR",
    signature: "CHAR(integer_expression) -> char(1)",
    description: "Returns the character with a code from 0 to 255 in the database's code page.",
    example: "SELECT CHAR(65)",
    snippet: "CHAR($1)$0",
  },
  {
    name: "CHARINDEX",
    signature: "CHARINDEX(substring, string [, start]) -> int",
    description:
      "Returns where the substring first occurs, counted from 1, or 0 when it does not. For a (max) type the result is a bigint.",
    example: "SELECT CHARINDEX('l', 'hello')",
    snippet: "CHARINDEX('$1', $2)$0",
  },
  {
    name: "CONCAT",
    signature: "CONCAT(string1, string2, ...) -> varchar or nvarchar",
    description: "Joins its arguments into one text, treating NULL as an empty text.",
    example: "SELECT CONCAT('data', 'base')",
    snippet: "CONCAT($1, $2)$0",
  },
  {
    name: "CONCAT_WS",
    signature: "CONCAT_WS(separator, string1, string2, ...) -> varchar or nvarchar",
    description: "Joins the other arguments with the separator between them, skipping NULLs.",
    example: "SELECT CONCAT_WS('-', 'a', 'b')",
    snippet: "CONCAT_WS('$1', $2, $3)$0",
  },
  {
    name: "DATALENGTH",
    signature: "DATALENGTH(expression) -> int",
    description:
      "Returns the number of bytes that a value takes, trailing blanks included. For a (max) type the result is a bigint.",
    example: "SELECT DATALENGTH(N'hello')",
    snippet: "DATALENGTH($1)$0",
  },
  {
    name: "DIFFERENCE",
    signature: "DIFFERENCE(string1, string2) -> int",
    description: "Compares the SOUNDEX codes of two texts, from 0 (unlike) to 4 (alike).",
    example: "SELECT DIFFERENCE('Robert', 'Rupert')",
    snippet: "DIFFERENCE($1, $2)$0",
  },
  {
    name: "FORMAT",
    signature: "FORMAT(value, format [, culture]) -> nvarchar",
    description: "Writes a number or date as text after a .NET format, in the manner of a culture.",
    example: "SELECT FORMAT(1234.5, 'N2', 'en-US')",
    snippet: "FORMAT($1, '$2')$0",
  },
  {
    name: "LEFT",
    signature: "LEFT(string, count) -> varchar or nvarchar",
    description: "Returns the given number of characters from the start of a text.",
    example: "SELECT LEFT('hello', 2)",
    snippet: "LEFT($1, $2)$0",
  },
  {
    name: "LEN",
    signature: "LEN(string) -> int",
    description:
      "Returns the number of characters in a text, not counting trailing blanks. For a (max) type the result is a bigint.",
    example: "SELECT LEN('hello ')",
    snippet: "LEN($1)$0",
  },
  {
    name: "LOWER",
    signature: "LOWER(string) -> varchar or nvarchar",
    description: "Converts all letters of a text to lower case.",
    example: "SELECT LOWER('Hello')",
    snippet: "LOWER($1)$0",
  },
  {
    name: "LTRIM",
    signature: "LTRIM(string[, characters]) -> varchar or nvarchar",
    description: "Removes blanks, or any of the given characters, from the start of a text.",
    example: "SELECT LTRIM('  hello  ')",
    snippet: "LTRIM($1)$0",
  },
  {
    name: "NCHAR",
    signature: "NCHAR(integer_expression) -> nchar(1)",
    description:
      "Returns the Unicode character with the given code. A code above 65535 gives NULL unless the collation supports supplementary characters.",
    example: "SELECT NCHAR(8364)",
    snippet: "NCHAR($1)$0",
  },
  {
    name: "PATINDEX",
    signature: "PATINDEX(pattern, expression) -> int",
    description:
      "Returns where a LIKE pattern first matches, counted from 1, or 0 when it does not. Only with % on both sides is it found anywhere. For a (max) type the result is a bigint.",
    example: "SELECT PATINDEX('%[0-9]%', 'ab12')",
    snippet: "PATINDEX('%$1%', $2)$0",
  },
  {
    name: "QUOTENAME",
    signature: "QUOTENAME(string [, quote_character]) -> nvarchar(258)",
    description:
      "Puts a name in square brackets, or other quotes, so that it is a valid identifier. A name of more than 128 characters gives NULL.",
    example: "SELECT QUOTENAME('order date')",
    snippet: "QUOTENAME($1)$0",
  },
  {
    name: "REPLACE",
    signature: "REPLACE(string, search, replacement) -> varchar or nvarchar",
    description:
      "Replaces every occurrence of the search text, compared by the collation. Any NULL argument gives NULL.",
    example: "SELECT REPLACE('a-b-c', '-', '+')",
    snippet: "REPLACE($1, '$2', '$3')$0",
  },
  {
    name: "REPLICATE",
    signature: "REPLICATE(string, count) -> varchar or nvarchar",
    description:
      "Returns the text written the given number of times in a row, cut to 8000 bytes unless it has a (max) type. A negative count gives NULL.",
    example: "SELECT REPLICATE('ab', 3)",
    snippet: "REPLICATE($1, $2)$0",
  },
  {
    name: "REVERSE",
    signature: "REVERSE(string) -> varchar or nvarchar",
    description: "Returns the characters of a text in reverse order.",
    example: "SELECT REVERSE('abc')",
    snippet: "REVERSE($1)$0",
  },
  {
    name: "RIGHT",
    signature: "RIGHT(string, count) -> varchar or nvarchar",
    description: "Returns the given number of characters from the end of a text.",
    example: "SELECT RIGHT('hello', 2)",
    snippet: "RIGHT($1, $2)$0",
  },
  {
    name: "RTRIM",
    signature: "RTRIM(string[, characters]) -> varchar or nvarchar",
    description: "Removes blanks, or any of the given characters, from the end of a text.",
    example: "SELECT RTRIM('  hello  ')",
    snippet: "RTRIM($1)$0",
  },
  {
    name: "SOUNDEX",
    signature: "SOUNDEX(string) -> varchar",
    description:
      "Returns a four-character code that is the same for English words that sound alike.",
    example: "SELECT SOUNDEX('Robert')",
    snippet: "SOUNDEX($1)$0",
  },
  {
    name: "SPACE",
    signature: "SPACE(count) -> varchar",
    description:
      "Returns a text of the given number of blanks, at most 8000. A negative count gives NULL.",
    example: "SELECT SPACE(3)",
    snippet: "SPACE($1)$0",
  },
  {
    name: "STR",
    signature: "STR(float_expression [, length [, decimals]]) -> varchar",
    description:
      "Writes a number right-aligned in a text of the given length, by default 10 characters without decimals. A number that does not fit gives asterisks.",
    example: "SELECT STR(3.14159, 8, 2)",
    snippet: "STR($1)$0",
  },
  {
    name: "STRING_ESCAPE",
    signature: "STRING_ESCAPE(text, type) -> nvarchar(max)",
    description:
      "Escapes the characters that are special in a JSON string; 'json' is the only type.",
    example: "SELECT STRING_ESCAPE('say \"hi\"', 'json')",
    snippet: "STRING_ESCAPE($1, 'json')$0",
  },
  {
    name: "STRING_SPLIT",
    signature: "STRING_SPLIT(string, separator [, enable_ordinal]) -> table",
    description:
      "Cuts a text at a one-character separator and returns a row for each piece, in the column value.",
    example: "SELECT value FROM STRING_SPLIT('a,b,c', ',')",
    snippet: "STRING_SPLIT($1, '$2')$0",
  },
  {
    name: "STUFF",
    signature: "STUFF(string, start, length, replacement) -> varchar or nvarchar",
    description:
      "Deletes characters from a position counted from 1 and puts the replacement in their place. A position outside the text gives NULL.",
    example: "SELECT STUFF('hello', 2, 3, 'ipp')",
    snippet: "STUFF($1, $2, $3, '$4')$0",
  },
  {
    name: "SUBSTRING",
    signature: "SUBSTRING(expression, start, length) -> varchar or nvarchar",
    description:
      "Returns the given number of characters from a position counted from 1. Binary data gives a varbinary.",
    example: "SELECT SUBSTRING('hello', 2, 3)",
    snippet: "SUBSTRING($1, $2, $3)$0",
  },
  {
    name: "TRANSLATE",
    signature: "TRANSLATE(string, from, to) -> varchar or nvarchar",
    description:
      "Replaces each character found in the first list by the one at the same place in the second. Lists of different lengths are an error.",
    example: "SELECT TRANSLATE('hello', 'el', 'ip')",
    snippet: "TRANSLATE($1, '$2', '$3')$0",
  },
  {
    name: "TRIM",
    signature: "TRIM([LEADING | TRAILING | BOTH] [characters FROM] string) -> varchar or nvarchar",
    description:
      "Removes blanks, or any of the given characters, from both ends of a text. Naming one end needs compatibility level 160.",
    example: "SELECT TRIM('  hello  ')",
    snippet: "TRIM($1)$0",
  },
  {
    name: "UNICODE",
    signature: "UNICODE(string) -> int",
    description: "Returns the Unicode code point of the first character.",
    example: "SELECT UNICODE('A')",
    snippet: "UNICODE($1)$0",
  },
  {
    name: "UPPER",
    signature: "UPPER(string) -> varchar or nvarchar",
    description: "Converts all letters of a text to upper case.",
    example: "SELECT UPPER('Hello')",
    snippet: "UPPER($1)$0",
  },
];
