/** The binary string functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Lists the PostgreSQL functions that turn bytes into text and back, hash them, or read single
 * bytes and bits, as plain constant data without logic. In each entry the signature, description
 * and example are text to read, while the snippet is a template to insert: $1 and $2 are the stops
 * to fill in and $0 is where the cursor ends. A change to the arguments of an entry therefore has
 * to be made in both its signature and its snippet.
 */
export const binaryStringFunctions: readonly FunctionEntry[] = [
  {
    name: "ENCODE",
    signature: "ENCODE(bytes, format) -> text",
    description: "Writes bytes as text in the format base64, hex or escape.",
    example: "SELECT ENCODE('hello', 'base64')",
    snippet: "ENCODE($1, '$2')$0",
  },
  {
    name: "DECODE",
    signature: "DECODE(string, format) -> bytea",
    description: "Reads bytes from a text in the format base64, hex or escape.",
    example: "SELECT DECODE('6869', 'hex')",
    snippet: "DECODE($1, '$2')$0",
  },
  {
    name: "CONVERT_FROM",
    signature: "CONVERT_FROM(bytes, encoding) -> text",
    description: "Reads bytes as a text in the named encoding.",
    example: "SELECT CONVERT_FROM('hello', 'UTF8')",
    snippet: "CONVERT_FROM($1, '$2')$0",
  },
  {
    name: "CONVERT_TO",
    signature: "CONVERT_TO(string, encoding) -> bytea",
    description: "Returns the bytes of a text in the named encoding.",
    example: "SELECT CONVERT_TO('hello', 'UTF8')",
    snippet: "CONVERT_TO($1, '$2')$0",
  },
  {
    name: "SHA224",
    signature: "SHA224(bytes) -> bytea",
    description: "Returns the SHA-224 hash of the bytes.",
    example: "SELECT SHA224('hello')",
    snippet: "SHA224($1)$0",
  },
  {
    name: "SHA256",
    signature: "SHA256(bytes) -> bytea",
    description: "Returns the SHA-256 hash of the bytes.",
    example: "SELECT SHA256('hello')",
    snippet: "SHA256($1)$0",
  },
  {
    name: "SHA384",
    signature: "SHA384(bytes) -> bytea",
    description: "Returns the SHA-384 hash of the bytes.",
    example: "SELECT SHA384('hello')",
    snippet: "SHA384($1)$0",
  },
  {
    name: "SHA512",
    signature: "SHA512(bytes) -> bytea",
    description: "Returns the SHA-512 hash of the bytes.",
    example: "SELECT SHA512('hello')",
    snippet: "SHA512($1)$0",
  },
  {
    name: "GET_BYTE",
    signature: "GET_BYTE(bytes, index) -> integer",
    description: "Returns the byte at an index counted from 0.",
    example: "SELECT GET_BYTE('hello'::bytea, 1)",
    snippet: "GET_BYTE($1, $2)$0",
  },
  {
    name: "GET_BIT",
    signature: "GET_BIT(bytes, index) -> integer",
    description: "Returns the bit at an index counted from 0.",
    example: "SELECT GET_BIT('hello'::bytea, 1)",
    snippet: "GET_BIT($1, $2)$0",
  },
  {
    name: "BIT_COUNT",
    signature: "BIT_COUNT(x) -> bigint",
    description: "Counts the bits that are set in the value.",
    example: "SELECT BIT_COUNT('hello'::bytea)",
    snippet: "BIT_COUNT($1)$0",
  },
];
