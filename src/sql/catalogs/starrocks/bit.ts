/** The bit functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

export const bitFunctions: readonly FunctionEntry[] = [
  {
    name: "BITAND",
    signature: "BITAND(x, y) -> BIGINT",
    description: "Returns the bits that are set in both of two integers.",
    example: "SELECT BITAND(12, 10); -- 8",
    snippet: "BITAND($1, $2)$0",
  },
  {
    name: "BITOR",
    signature: "BITOR(x, y) -> BIGINT",
    description: "Returns the bits that are set in at least one of two integers.",
    example: "SELECT BITOR(12, 10); -- 14",
    snippet: "BITOR($1, $2)$0",
  },
  {
    name: "BITXOR",
    signature: "BITXOR(x, y) -> BIGINT",
    description: "Returns the bits that are set in exactly one of two integers.",
    example: "SELECT BITXOR(12, 10); -- 6",
    snippet: "BITXOR($1, $2)$0",
  },
  {
    name: "BITNOT",
    signature: "BITNOT(x) -> BIGINT",
    description: "Flips every bit of an integer.",
    example: "SELECT BITNOT(0); -- -1",
    snippet: "BITNOT($1)$0",
  },
  {
    name: "BIT_SHIFT_LEFT",
    signature: "BIT_SHIFT_LEFT(value, shift) -> BIGINT",
    description: "Shifts the bits of an integer to the left, filling with zeros.",
    example: "SELECT BIT_SHIFT_LEFT(8, 2); -- 32",
    snippet: "BIT_SHIFT_LEFT($1, $2)$0",
  },
  {
    name: "BIT_SHIFT_RIGHT",
    signature: "BIT_SHIFT_RIGHT(value, shift) -> BIGINT",
    description: "Shifts the bits of an integer to the right, keeping its sign.",
    example: "SELECT BIT_SHIFT_RIGHT(8, 2); -- 2",
    snippet: "BIT_SHIFT_RIGHT($1, $2)$0",
  },
  {
    name: "BIT_SHIFT_RIGHT_LOGICAL",
    signature: "BIT_SHIFT_RIGHT_LOGICAL(value, shift) -> BIGINT",
    description:
      "Shifts the bits of an integer to the right, filling with zeros whatever its sign.",
    example: "SELECT BIT_SHIFT_RIGHT_LOGICAL(8, 2); -- 2",
    snippet: "BIT_SHIFT_RIGHT_LOGICAL($1, $2)$0",
  },
];
