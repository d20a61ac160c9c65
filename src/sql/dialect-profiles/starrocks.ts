/** How to write SQL for StarRocks. */
import { dataFreshnessTip, quoteWithBackticks, type SqlDialectProfile } from "./profile.ts";

/**
 * Describes StarRocks in the shared profile shape; it escapes identifiers with backticks, as
 * MySQL-style syntax expects, where the Redshift, Snowflake and Trino profiles use double quotes.
 * The first example divides two integer counts without a cast, because the slash does not truncate
 * here: 3 shipped orders out of 4 give 0.75. A NULL status falls to the 0 branch of IF but still
 * counts in COUNT(*), so it lowers the share. The second example follows the QUALIFY rule by
 * naming its columns instead of using SELECT *. Its descending order gives the newest event number
 * 1, and a user whose newest events tie still gets one row.
 */
export const starrocks: SqlDialectProfile = {
  type: "starrocks",
  displayName: "StarRocks",
  syntaxRules: [
    "StarRocks uses MySQL-compatible syntax with OLAP extensions.",
    "Table names are case-insensitive by default; use backticks around reserved words.",
    "Do not put backticks around regular table names: FROM schema.table",
    "LIKE is case-sensitive; use LOWER(name) LIKE '%smith%' for case-insensitive matching.",
    "Write arrays as [1,2,3] and test for membership with array_contains(column, value); subscripts start at 1.",
    "The arrow operator returns a JSON value from a JSON column: json_column -> '$.key'",
    "For VARCHAR columns use GET_JSON_STRING(json_str, '$.path'), which returns NULL when the path is absent.",
    "Subscripts of JSON arrays start at 0, unlike those of regular arrays.",
    "JSON columns cannot be used in ORDER BY, GROUP BY or JOIN; extract a scalar first: CAST(json_col -> '$.field' AS INT)",
    "JSON fields may be missing in some rows; wrap what you extract in IFNULL().",
    "QUALIFY supports only ROW_NUMBER(), RANK() and DENSE_RANK() and needs an explicit column list, not SELECT *.",
    "Do date arithmetic with DATE_SUB(NOW(), INTERVAL 7 DAY) and truncate dates with date_trunc('day', datetime)",
    "DATEDIFF takes two arguments and returns days: DATEDIFF(end_date, start_date)",
    "Format dates with DATE_FORMAT(date_col, '%Y-%m'), not with FORMAT_DATE.",
    "CAST syntax: CAST(x AS DOUBLE) - not FLOAT64",
    "Use IFNULL(a, b) instead of COALESCE(a, b) for two-argument null checks",
    "PERCENTILE_APPROX(column, percentile) takes no WITHIN GROUP clause; the median is PERCENTILE_APPROX(col, 0.5)",
  ],
  operationalTips: [
    dataFreshnessTip("NOW()"),
    "Use date_trunc() for grouping time-series data by periods.",
  ],
  columnNamingRules: [
    "An explicit alias names the column; a plain column keeps its name.",
    "Any other expression is named after its text in lower case: COUNT(*) gives count(*).",
    "Give every expression an explicit AS alias.",
  ].join("\n"),
  escapeIdentifier: quoteWithBackticks,
  examples: [
    {
      prefix: "SELECT region, ",
      completion: "SUM(IF(status = 'shipped', 1, 0)) / COUNT(*) AS shipped_share",
      suffix: "\nFROM orders\nGROUP BY region",
      context: {
        objective: "Show the share of shipped orders for each region.",
        schema: [
          {
            name: "orders",
            cols: [
              { name: "region", type: "VARCHAR(50)" },
              { name: "status", type: "VARCHAR(20)" },
            ],
          },
        ],
      },
    },
    {
      prefix: "SELECT user_id, event_name, created_at\nFROM events\n",
      completion: "QUALIFY ROW_NUMBER() OVER (PARTITION BY user_id ORDER BY created_at DESC) = 1",
      suffix: "",
      context: {
        objective: "Show the latest event of each user.",
        schema: [
          {
            name: "events",
            cols: [
              { name: "user_id", type: "BIGINT" },
              { name: "event_name", type: "VARCHAR(100)" },
              { name: "created_at", type: "DATETIME" },
            ],
          },
        ],
      },
    },
  ],
};
