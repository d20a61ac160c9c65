/** The hash functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const hashFunctions: readonly FunctionEntry[] = [
  {
    name: "FARM_FINGERPRINT",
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
    name: "SHA1",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "SHA256",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "SHA512",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
