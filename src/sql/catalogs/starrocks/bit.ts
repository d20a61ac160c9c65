/** The bit functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Supplies the catalog data for the integer bit operations, pairing the help text of each one with
 * a snippet to insert. In a snippet `$1` and `$2` are the places to fill, in the order of the
 * signature, and `$0` is where the cursor ends, after the closing parenthesis. The examples can be
 * checked by hand: 12 is 1100 and 10 is 1010 in binary, so AND leaves 1000 (8), OR 1110 (14) and
 * XOR 0110 (6). The two right shifts agree on the example value 8, giving 2, and part ways for
 * negative numbers, where one copies the sign bit and the other brings in zeros.
 */
export const bitFunctions: readonly FunctionEntry[] = [
  {
    name: "BITAND",
    signature: "BITAND(x, y) -> NUMERIC",
    description: "Returns the bits that are set in both of two integers, in their type.",
    example: "SELECT BITAND(12, 10); -- 8",
    snippet: "BITAND($1, $2)$0",
  },
  {
    name: "BITOR",
    signature: "BITOR(x, y) -> NUMERIC",
    description: "Returns the bits that are set in at least one of two integers, in their type.",
    example: "SELECT BITOR(12, 10); -- 14",
    snippet: "BITOR($1, $2)$0",
  },
  {
    name: "BITXOR",
    signature: "BITXOR(x, y) -> NUMERIC",
    description: "Returns the bits that are set in exactly one of two integers, in their type.",
    example: "SELECT BITXOR(12, 10); -- 6",
    snippet: "BITXOR($1, $2)$0",
  },
  {
    name: "BITNOT",
    signature: "BITNOT(x) -> NUMERIC",
    description: "Flips every bit of an integer, keeping its type.",
    example: "SELECT BITNOT(0); -- -1",
    snippet: "BITNOT($1)$0",
  },
  {
    name: "BIT_SHIFT_LEFT",
    signature: "BIT_SHIFT_LEFT(value, shift) -> NUMERIC",
    description:
      "Shifts the bits of an integer to the left, filling with zeros. The type stays, so bits that outgrow it are lost.",
    example: "SELECT BIT_SHIFT_LEFT(8, 2); -- 32",
    snippet: "BIT_SHIFT_LEFT($1, $2)$0",
  },
  {
    name: "BIT_SHIFT_RIGHT",
    signature: "BIT_SHIFT_RIGHT(value, shift) -> NUMERIC",
    description: "Shifts the bits of an integer to the right, keeping its sign and its type.",
    example: "SELECT BIT_SHIFT_RIGHT(8, 2); -- 2",
    snippet: "BIT_SHIFT_RIGHT($1, $2)$0",
  },
  {
    name: "BIT_SHIFT_RIGHT_LOGICAL",
    signature: "BIT_SHIFT_RIGHT_LOGICAL(value, shift) -> NUMERIC",
    description:
      "Shifts the bits of an integer to the right within its type, filling with zeros whatever its sign.",
    example: "SELECT BIT_SHIFT_RIGHT_LOGICAL(8, 2); -- 2",
    snippet: "BIT_SHIFT_RIGHT_LOGICAL($1, $2)$0",
  },
];
