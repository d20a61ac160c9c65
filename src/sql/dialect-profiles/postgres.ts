/** How to write SQL for PostgreSQL. */
import { dataFreshnessTip, quoteWithDoubleQuotes, type SqlDialectProfile } from "./profile.ts";

/**
 * This profile also serves the key `local`, so its rules must hold for both. In the first example
 * the cast to numeric comes before the division because counts are integers: 3 active of 4 would
 * give 0, but now gives 0.75. Each plan has at least one row, so the divisor is never 0. In the
 * second, generate_series includes both ends and yields 31 rows. It returns timestamps, hence the
 * casts of `days.day` to date. COUNT(orders.id) ignores the NULLs of the left join, so a day
 * without orders shows 0, where COUNT(*) would show 1.
 */
export const postgres: SqlDialectProfile = {
  type: "postgres",
  displayName: "PostgreSQL",
  syntaxRules: [
    "Always write table names in lower case, because PostgreSQL turns identifiers without quotes into lower case.",
    "Use double quotes around identifiers only when their case must be preserved.",
    "Use ILIKE for case-insensitive matching: WHERE name ILIKE '%smith%'",
    "Write arrays as ARRAY[1,2,3] and test for membership with column_name = ANY(ARRAY['value1', 'value2'])",
    "Prefer JSONB to JSON: it is stored in binary form, can have a GIN index and is faster.",
    "JSON operators: -> gives JSON, ->> gives text, #> gives the value at a path as JSON and #>> gives it as text.",
    "JSON operators give NULL, not an error, when a key or path is missing.",
    "Filter nested JSON with the containment operator @>, which can use a GIN index.",
    "DISTINCT ON keeps one row for each group: SELECT DISTINCT ON (user_id) * FROM logs ORDER BY user_id, created_at DESC",
    "Window functions take a frame: ROWS BETWEEN 6 PRECEDING AND CURRENT ROW",
    "Aggregate conditionally with FILTER: COUNT(*) FILTER (WHERE status = 'active')",
    "Do date arithmetic with intervals, as in CURRENT_DATE - INTERVAL '7 days', and make date ranges with generate_series()",
    "Get the difference of two timestamps in seconds with EXTRACT(EPOCH FROM (end_timestamp - start_timestamp))",
  ],
  operationalTips: [
    dataFreshnessTip("NOW() or CURRENT_DATE"),
    "State the window frame (ROWS or RANGE) explicitly for running totals and averages.",
  ],
  columnNamingRules: [
    "An alias without quotes is turned into lower case: AS Total gives total; a quoted alias is kept as written.",
    'An expression without an alias is named after its text in lower case: COUNT(*) gives "count".',
    "Give every expression an explicit AS alias.",
  ].join("\n"),
  escapeIdentifier: quoteWithDoubleQuotes,
  examples: [
    {
      prefix: "SELECT plan, ",
      completion: "COUNT(*) FILTER (WHERE status = 'active')::numeric / COUNT(*) AS active_share",
      suffix: "\nFROM subscriptions\nGROUP BY plan",
      context: {
        objective: "Show the share of active subscriptions for each plan.",
        schema: [
          {
            name: "subscriptions",
            cols: [
              { name: "plan", type: "text" },
              { name: "status", type: "text" },
            ],
          },
        ],
      },
    },
    {
      prefix: "SELECT days.day::date AS day, COUNT(orders.id) AS order_count\nFROM ",
      completion:
        "generate_series('2025-01-01'::date, '2025-01-31'::date, INTERVAL '1 day') AS days(day)",
      suffix:
        "\nLEFT JOIN orders ON orders.created_at::date = days.day::date\nGROUP BY days.day\nORDER BY days.day",
      context: {
        objective: "Count the orders of each day in January 2025, days without orders included.",
        schema: [
          {
            name: "orders",
            cols: [
              { name: "id", type: "bigint" },
              { name: "created_at", type: "timestamptz" },
            ],
          },
        ],
      },
    },
  ],
};
