/** The cryptographic functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes encryption, Base64 and digest functions for the catalog. Snippets leave out the
 * optional arguments, so the AES ones stop after text and key and give no place for `iv`, `mode`
 * or `aad`; those that take any number of arguments offer two stops. The encryption example wraps
 * its result in TO_BASE64 because raw bytes do not print well, and the decryption example nests
 * the encryption with the same key to get the text back. Output sizes follow from four bits per
 * hexadecimal digit: SHA2 with 256 bits gives 64 digits, and SM3 gives 64 digits in eight groups,
 * 71 characters with the seven blanks.
 */
export const cryptographicFunctions: readonly FunctionEntry[] = [
  {
    name: "AES_DECRYPT",
    signature: "AES_DECRYPT(str, key[, iv, mode[, aad]]) -> VARCHAR",
    description: "Decrypts what AES_ENCRYPT made with the same key.",
    example: "SELECT AES_DECRYPT(AES_ENCRYPT('hello', 'my key'), 'my key'); -- hello",
    snippet: "AES_DECRYPT($1, $2)$0",
  },
  {
    name: "AES_ENCRYPT",
    signature: "AES_ENCRYPT(str, key[, iv, mode[, aad]]) -> VARCHAR",
    description:
      "Encrypts a text with AES, by default with 128 bits in ECB mode, and returns the raw bytes.",
    example: "SELECT TO_BASE64(AES_ENCRYPT('hello', 'my key'));",
    snippet: "AES_ENCRYPT($1, $2)$0",
  },
  {
    name: "FROM_BASE64",
    signature: "FROM_BASE64(str) -> VARCHAR",
    description: "Decodes Base64 into a text.",
    example: "SELECT FROM_BASE64('aGk=');",
    snippet: "FROM_BASE64($1)$0",
  },
  {
    name: "TO_BASE64",
    signature: "TO_BASE64(str) -> VARCHAR",
    description: "Encodes a text in Base64.",
    example: "SELECT TO_BASE64('hi'); -- aGk=",
    snippet: "TO_BASE64($1)$0",
  },
  {
    name: "BASE64_DECODE_BINARY",
    signature: "BASE64_DECODE_BINARY(str) -> VARBINARY",
    description: "Decodes Base64 into bytes.",
    example: "SELECT BASE64_DECODE_BINARY('aGk=');",
    snippet: "BASE64_DECODE_BINARY($1)$0",
  },
  {
    name: "BASE64_DECODE_STRING",
    signature: "BASE64_DECODE_STRING(str) -> VARCHAR",
    description: "Decodes Base64 into a text, like FROM_BASE64.",
    example: "SELECT BASE64_DECODE_STRING('aGk=');",
    snippet: "BASE64_DECODE_STRING($1)$0",
  },
  {
    name: "MD5",
    signature: "MD5(str) -> VARCHAR",
    description: "Returns the MD5 hash of a text as 32 hexadecimal digits.",
    example: "SELECT MD5('hello');",
    snippet: "MD5($1)$0",
  },
  {
    name: "MD5SUM",
    signature: "MD5SUM(expr1, expr2, ...) -> VARCHAR",
    description: "Returns the MD5 hash of all arguments joined, as 32 hexadecimal digits.",
    example: "SELECT MD5SUM('data', 'base');",
    snippet: "MD5SUM($1, $2)$0",
  },
  {
    name: "MD5SUM_NUMERIC",
    signature: "MD5SUM_NUMERIC(expr1, expr2, ...) -> LARGEINT",
    description: "Returns the MD5 hash of all arguments joined, as a 128-bit number.",
    example: "SELECT MD5SUM_NUMERIC('data', 'base');",
    snippet: "MD5SUM_NUMERIC($1, $2)$0",
  },
  {
    name: "SHA2",
    signature: "SHA2(str, bits) -> VARCHAR",
    description:
      "Returns the SHA-2 hash of a text in hexadecimal digits, with 224, 256, 384 or 512 bits.",
    example: "SELECT SHA2('hello', 256);",
    snippet: "SHA2($1, $2)$0",
  },
  {
    name: "SM3",
    signature: "SM3(str) -> VARCHAR",
    description:
      "Returns the 256-bit SM3 hash of a text in hexadecimal digits, with a blank between groups of eight.",
    example: "SELECT SM3('hello');",
    snippet: "SM3($1)$0",
  },
];
