/** The hash functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Lists the hash functions as plain data, each entry pairing a signature and description with a
 * runnable query and an insertion template. In the templates $1 marks the first argument to fill
 * in and $0 the place where the cursor ends up. FARM_FINGERPRINT yields a signed INT64, so its
 * result can be negative, while the others yield raw BYTES. That is why their examples wrap the
 * call in TO_HEX, which writes two characters per byte: the 16 bytes of MD5 become 32 hex digits.
 */
export const hashFunctions: readonly FunctionEntry[] = [
  {
    name: "FARM_FINGERPRINT",
    signature: "FARM_FINGERPRINT(value STRING) -> INT64",
    description:
      "Returns the 64-bit FarmHash fingerprint of a text or bytes, which never changes but is not fit for cryptography.",
    example: "SELECT FARM_FINGERPRINT('hello')",
    snippet: "FARM_FINGERPRINT($1)$0",
  },
  {
    name: "MD5",
    signature: "MD5(value STRING) -> BYTES",
    description: "Returns the MD5 hash of a text or bytes as 16 bytes.",
    example: "SELECT TO_HEX(MD5('hello'))",
    snippet: "MD5($1)$0",
  },
  {
    name: "SHA1",
    signature: "SHA1(value STRING) -> BYTES",
    description: "Returns the SHA-1 hash of a text or bytes as 20 bytes.",
    example: "SELECT TO_HEX(SHA1('hello'))",
    snippet: "SHA1($1)$0",
  },
  {
    name: "SHA256",
    signature: "SHA256(value STRING) -> BYTES",
    description: "Returns the SHA-256 hash of a text or bytes as 32 bytes.",
    example: "SELECT TO_HEX(SHA256('hello'))",
    snippet: "SHA256($1)$0",
  },
  {
    name: "SHA512",
    signature: "SHA512(value STRING) -> BYTES",
    description: "Returns the SHA-512 hash of a text or bytes as 64 bytes.",
    example: "SELECT TO_HEX(SHA512('hello'))",
    snippet: "SHA512($1)$0",
  },
];
