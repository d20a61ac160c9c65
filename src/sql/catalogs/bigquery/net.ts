/** The net functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const netFunctions: readonly FunctionEntry[] = [
  {
    name: "NET.HOST",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NET.IP_FROM_STRING",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NET.IP_NET_MASK",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NET.IP_TO_STRING",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NET.IP_TRUNC",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NET.IPV4_FROM_INT64",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NET.IPV4_TO_INT64",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NET.PUBLIC_SUFFIX",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NET.REG_DOMAIN",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "NET.SAFE_IP_FROM_STRING",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
