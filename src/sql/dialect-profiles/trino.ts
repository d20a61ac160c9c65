/** How to write SQL for Trino. */
import { dataFreshnessTip, quoteWithDoubleQuotes, type SqlDialectProfile } from "./profile.ts";

/**
 * Describes Trino in the shared profile shape, and passes dataFreshnessTip a second argument with
 * its own advice on finding the latest date, which the Redshift, Snowflake and StarRocks profiles
 * leave out. In the first example the CAST wraps the numerator before the division, because
 * dividing two integers truncates: 3 active out of 4 would give 0 instead of 0.75. FILTER narrows
 * only that count, so the denominator still covers every subscription of the plan. The second
 * example filters inside an array, not across rows: prices 50, 100 and 120 leave only 120, and an
 * order with no price above 100 keeps its row with an empty array.
 */
export const trino: SqlDialectProfile = {
  type: "trino",
  displayName: "Trino",
  syntaxRules: [
    "Use ANSI double quotes around identifiers with special characters, or to preserve their case.",
    "Convert types with CAST(x AS type); there is no :: shorthand.",
    "Use APPROX_DISTINCT(column) instead of COUNT(DISTINCT column) on large datasets.",
    "Array functions take lambda expressions: filter(array, x -> x + 1), transform(array, x -> x * 2)",
    "UNNEST expands an array to rows: SELECT value FROM UNNEST(ARRAY[1,2,3]) AS t(value)",
    "TRY(expr) and TRY_CAST(x AS type) return NULL instead of failing.",
    "Build values with the constructors MAP(), ARRAY[] and ROW(): MAP(ARRAY[1,2], ARRAY[3,4]), ROW(1, 'a')",
    "Write dates and timestamps as typed literals: DATE '2024-01-15', TIMESTAMP '2024-01-15 10:30:00'",
    "Write CTEs using WITH: WITH cte AS (SELECT ...) SELECT * FROM cte",
    "Sample a table with TABLESAMPLE BERNOULLI(10) or TABLESAMPLE SYSTEM(5)",
    "String literals use single quotes only: WHERE name = 'value'",
    "Array subscripts start at 1, so element_at(array, 1) is the first element.",
    "Do date arithmetic with date_add('day', n, date), date_diff('day', start, end) and date_trunc('month', date)",
    "Interval syntax: INTERVAL '7' DAY, INTERVAL '1' MONTH",
    "State PARTITION BY, ORDER BY or both explicitly in window functions.",
    "Aggregate conditionally with FILTER: COUNT(*) FILTER (WHERE status = 'active')",
    "Read JSON with json_extract or json_extract_scalar and a JSON path: json_extract_scalar(col, '$.key')",
    "Table and column names are case-sensitive in quotes and case-insensitive without them.",
  ],
  operationalTips: [
    dataFreshnessTip(
      "current_timestamp or current_date",
      "use a subquery to find the maximum date value",
    ),
    "Most connectors support neither transactions nor INSERT, UPDATE and DELETE, so focus on SELECT queries.",
    "Filter partitioned tables by their partition columns in the WHERE clause.",
    "Use the approximate functions APPROX_DISTINCT and APPROX_PERCENTILE on large datasets.",
  ],
  columnNamingRules: [
    "An alias without quotes is turned into lower case: AS Total gives total.",
    'An expression without an alias is named after its text in lower case: COUNT(*) gives "count".',
    "Give every expression an explicit AS alias.",
  ].join("\n"),
  escapeIdentifier: quoteWithDoubleQuotes,
  examples: [
    {
      prefix: "SELECT plan, ",
      completion:
        "CAST(COUNT(*) FILTER (WHERE status = 'active') AS DOUBLE) / COUNT(*) AS active_share",
      suffix: "\nFROM subscriptions\nGROUP BY plan",
      context: {
        objective: "Show the share of active subscriptions for each plan.",
        schema: [
          {
            name: "subscriptions",
            cols: [
              { name: "plan", type: "varchar" },
              { name: "status", type: "varchar" },
            ],
          },
        ],
      },
    },
    {
      prefix: "SELECT order_id, ",
      completion: "filter(prices, price -> price > 100) AS high_prices",
      suffix: "\nFROM orders",
      context: {
        objective: "For each order, list the item prices above 100.",
        schema: [
          {
            name: "orders",
            cols: [
              { name: "order_id", type: "bigint" },
              { name: "prices", type: "array(double)" },
            ],
          },
        ],
      },
    },
  ],
};
