/** The hash functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Catalogs fast hashes and a checksum, none of them meant for cryptography. The hashes that take
 * several texts have two stops in their snippets, and further arguments are typed by hand. CRC32
 * returns BIGINT although it has 32 bits, since an unsigned result can reach 4294967295, beyond
 * the 2147483647 that a signed INT holds. Its `docPath` points into the string functions, a
 * different group from the one it is listed in here.
 */
export const hashFunctions: readonly FunctionEntry[] = [
  {
    name: "MURMUR_HASH3_32",
    signature: "MURMUR_HASH3_32(str1, str2, ...) -> INT",
    description:
      "Returns the 32-bit MurmurHash3 of one or more texts, which is fast but not fit for cryptography.",
    example: "SELECT MURMUR_HASH3_32('data', 'base');",
    snippet: "MURMUR_HASH3_32($1, $2)$0",
  },
  {
    name: "XX_HASH3_64",
    signature: "XX_HASH3_64(str1, str2, ...) -> BIGINT",
    description:
      "Returns the 64-bit XXH3 hash of one or more texts, which is fast but not fit for cryptography.",
    example: "SELECT XX_HASH3_64('data', 'base');",
    snippet: "XX_HASH3_64($1, $2)$0",
  },
  {
    name: "XX_HASH3_128",
    signature: "XX_HASH3_128(str1, str2, ...) -> LARGEINT",
    description:
      "Returns the 128-bit XXH3 hash of one or more texts, which is fast but not fit for cryptography.",
    example: "SELECT XX_HASH3_128('data', 'base');",
    snippet: "XX_HASH3_128($1, $2)$0",
  },
  {
    name: "CRC32",
    signature: "CRC32(str) -> BIGINT",
    description: "Returns the 32-bit cyclic redundancy checksum of a text.",
    example: "SELECT CRC32('hello');",
    snippet: "CRC32($1)$0",
    docPath: "string-functions/crc32",
  },
];
