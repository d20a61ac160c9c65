/** The range functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the PostgreSQL constructors for ranges and the functions that test or combine them.
 * The constructors share one shape: the signature shows an optional bounds argument and the
 * snippet omits it, so an inserted call gets the default, lower bound in and upper bound out.
 * INT4RANGE(1, 10) thus holds 1 to 9, and the DATERANGE example ends with 14 March. PostgreSQL
 * raises an error when the lower bound is greater than the upper, and a NULL bound leaves that
 * side open.
 */
export const rangeFunctions: readonly FunctionEntry[] = [
  {
    name: "INT4RANGE",
    signature: "INT4RANGE(lower, upper[, bounds]) -> int4range",
    description:
      "Builds a range of integers that by default includes its lower bound and not its upper.",
    example: "SELECT INT4RANGE(1, 10)",
    snippet: "INT4RANGE($1, $2)$0",
  },
  {
    name: "INT8RANGE",
    signature: "INT8RANGE(lower, upper[, bounds]) -> int8range",
    description:
      "Builds a range of big integers that by default includes its lower bound and not its upper.",
    example: "SELECT INT8RANGE(1, 10)",
    snippet: "INT8RANGE($1, $2)$0",
  },
  {
    name: "NUMRANGE",
    signature: "NUMRANGE(lower, upper[, bounds]) -> numrange",
    description:
      "Builds a range of numeric values that by default includes its lower bound and not its upper.",
    example: "SELECT NUMRANGE(1.5, 2.5)",
    snippet: "NUMRANGE($1, $2)$0",
  },
  {
    name: "DATERANGE",
    signature: "DATERANGE(lower, upper[, bounds]) -> daterange",
    description:
      "Builds a range of dates that by default includes its lower bound and not its upper.",
    example: "SELECT DATERANGE('2024-03-01', '2024-03-15')",
    snippet: "DATERANGE($1, $2)$0",
  },
  {
    name: "TSRANGE",
    signature: "TSRANGE(lower, upper[, bounds]) -> tsrange",
    description:
      "Builds a range of timestamps that by default includes its lower bound and not its upper.",
    example: "SELECT TSRANGE('2024-03-01', '2024-03-15 10:30:45')",
    snippet: "TSRANGE($1, $2)$0",
  },
  {
    name: "TSTZRANGE",
    signature: "TSTZRANGE(lower, upper[, bounds]) -> tstzrange",
    description:
      "Builds a range of timestamps with time zone that by default includes its lower bound and not its upper.",
    example: "SELECT TSTZRANGE('2024-03-01', '2024-03-15 10:30:45')",
    snippet: "TSTZRANGE($1, $2)$0",
  },
  {
    name: "ISEMPTY",
    signature: "ISEMPTY(range) -> boolean",
    description: "Tells whether a range holds no value.",
    example: "SELECT ISEMPTY(INT4RANGE(1, 1))",
    snippet: "ISEMPTY($1)$0",
  },
  {
    name: "LOWER_INC",
    signature: "LOWER_INC(range) -> boolean",
    description: "Tells whether a range includes its lower bound.",
    example: "SELECT LOWER_INC(NUMRANGE(1, 5))",
    snippet: "LOWER_INC($1)$0",
  },
  {
    name: "UPPER_INC",
    signature: "UPPER_INC(range) -> boolean",
    description: "Tells whether a range includes its upper bound.",
    example: "SELECT UPPER_INC(NUMRANGE(1, 5))",
    snippet: "UPPER_INC($1)$0",
  },
  {
    name: "LOWER_INF",
    signature: "LOWER_INF(range) -> boolean",
    description: "Tells whether a range has no lower bound.",
    example: "SELECT LOWER_INF(NUMRANGE(1, NULL))",
    snippet: "LOWER_INF($1)$0",
  },
  {
    name: "UPPER_INF",
    signature: "UPPER_INF(range) -> boolean",
    description: "Tells whether a range has no upper bound.",
    example: "SELECT UPPER_INF(NUMRANGE(1, NULL))",
    snippet: "UPPER_INF($1)$0",
  },
  {
    name: "RANGE_MERGE",
    signature: "RANGE_MERGE(range1, range2) -> anyrange",
    description: "Returns the smallest range that includes both.",
    example: "SELECT RANGE_MERGE(INT4RANGE(1, 3), INT4RANGE(5, 8))",
    snippet: "RANGE_MERGE($1, $2)$0",
  },
];
