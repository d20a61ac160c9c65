/** The cryptographic functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const cryptographicFunctions: readonly FunctionEntry[] = [
  {
    name: "AES_DECRYPT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "AES_ENCRYPT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "FROM_BASE64",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "TO_BASE64",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "BASE64_DECODE_BINARY",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "BASE64_DECODE_STRING",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MD5",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MD5SUM",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "MD5SUM_NUMERIC",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "SHA2",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "SM3",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
