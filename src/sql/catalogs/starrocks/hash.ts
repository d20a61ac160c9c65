/** The hash functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const hashFunctions: readonly FunctionEntry[] = [
  {
    name: "MURMUR_HASH3_32",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "XX_HASH3_64",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "XX_HASH3_128",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "CRC32",
    signature: "",
    description: "",
    example: "",
    snippet: "",
    docPath: "string-functions/crc32",
  },
];
