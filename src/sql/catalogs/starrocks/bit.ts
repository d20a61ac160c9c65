/** The bit functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const bitFunctions: readonly FunctionEntry[] = [
  {
    name: "BITAND",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "BITOR",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "BITXOR",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "BITNOT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "BIT_SHIFT_LEFT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "BIT_SHIFT_RIGHT",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
  {
    name: "BIT_SHIFT_RIGHT_LOGICAL",
    signature: "",
    description: "",
    example: "",
    snippet: "",
  },
];
