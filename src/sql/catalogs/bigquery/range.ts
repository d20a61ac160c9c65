/** The range functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * A constant list of help records for building, comparing, splitting and merging ranges. Ranges
 * are half-open, so [2024-03-01, 2024-03-15) covers 14 days and does not contain March 15; steps
 * of 7 days cut it into exactly two ranges, which meet on March 8. RANGE_INTERSECT fails for
 * ranges without a common stretch, and RANGE_OVERLAPS is the test that tells this beforehand.
 */
export const rangeFunctions: readonly FunctionEntry[] = [
  {
    name: "RANGE",
    signature: "RANGE(lower_bound, upper_bound) -> RANGE<T>",
    description:
      "Builds a range of dates, datetimes or timestamps that includes its lower bound and not its upper, with NULL for an open end.",
    example: "SELECT RANGE(DATE '2024-03-01', DATE '2024-03-15'); -- [2024-03-01, 2024-03-15)",
    snippet: "RANGE($1, $2)$0",
  },
  {
    name: "RANGE_CONTAINS",
    signature: "RANGE_CONTAINS(outer_range, value_or_range) -> BOOL",
    description: "Tells whether a range includes a value or the whole of another range.",
    example: "SELECT RANGE_CONTAINS(stay, DATE '2024-03-15') FROM bookings",
    snippet: "RANGE_CONTAINS($1, $2)$0",
  },
  {
    name: "RANGE_END",
    signature: "RANGE_END(range_expression) -> T",
    description: "Returns the upper bound of a range, or NULL when that end is open.",
    example: "SELECT RANGE_END(RANGE(DATE '2024-03-01', DATE '2024-03-15')); -- 2024-03-15",
    snippet: "RANGE_END($1)$0",
  },
  {
    name: "RANGE_INTERSECT",
    signature: "RANGE_INTERSECT(range_a, range_b) -> RANGE<T>",
    description: "Returns the stretch that two ranges have in common and fails when there is none.",
    example: "SELECT RANGE_INTERSECT(stay, RANGE(DATE '2024-03-15', NULL)) FROM bookings",
    snippet: "RANGE_INTERSECT($1, $2)$0",
  },
  {
    name: "RANGE_OVERLAPS",
    signature: "RANGE_OVERLAPS(range_a, range_b) -> BOOL",
    description: "Tells whether two ranges have any stretch in common.",
    example: "SELECT RANGE_OVERLAPS(stay, RANGE(DATE '2024-03-15', NULL)) FROM bookings",
    snippet: "RANGE_OVERLAPS($1, $2)$0",
  },
  {
    name: "RANGE_SESSIONIZE",
    signature:
      "RANGE_SESSIONIZE(TABLE table_name, range_column, partitioning_columns[, sessionize_option]) -> TABLE",
    description:
      "Adds to each row a session_range, the union of the ranges in its partition that meet or overlap one another.",
    example: "SELECT * FROM RANGE_SESSIONIZE(TABLE hotel.bookings, 'stay', ['guest_id'])",
    snippet: "RANGE_SESSIONIZE(TABLE $1, '$2', $3)$0",
  },
  {
    name: "RANGE_START",
    signature: "RANGE_START(range_expression) -> T",
    description: "Returns the lower bound of a range, or NULL when that end is open.",
    example: "SELECT RANGE_START(RANGE(DATE '2024-03-01', DATE '2024-03-15')); -- 2024-03-01",
    snippet: "RANGE_START($1)$0",
  },
  {
    name: "GENERATE_RANGE_ARRAY",
    signature:
      "GENERATE_RANGE_ARRAY(range_to_split, step_interval[, include_last_partial_range]) -> ARRAY<RANGE<T>>",
    description: "Cuts a range into consecutive ranges of the given length.",
    example:
      "SELECT GENERATE_RANGE_ARRAY(RANGE(DATE '2024-03-01', DATE '2024-03-15'), INTERVAL 7 DAY)",
    snippet: "GENERATE_RANGE_ARRAY($1, $2)$0",
  },
];
