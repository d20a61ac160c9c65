/** How to write SQL for Google BigQuery. */
import { dataFreshnessTip, quoteWithBackticks, type SqlDialectProfile } from "./profile.ts";

/**
 * The freshness tip must stay first among the tips, since the prompt's test expects it there. In
 * the first example, `event_params` is an array of key and value pairs: the subquery unnests it
 * for one event and picks the value under 'page_location'. It must yield at most one row, or
 * BigQuery fails, and it gives NULL when the key is absent. In the second, PIVOT groups by each
 * input column that it neither aggregates nor pivots on. The inner SELECT therefore passes on just
 * three columns, which leaves `visit_date` to group by: one row per day.
 */
export const bigquery: SqlDialectProfile = {
  type: "bigquery",
  displayName: "BigQuery",
  syntaxRules: [
    "Use backticks around identifiers with special characters and around reserved words: `table-name`, `column-name`",
    "LIKE is case-sensitive; use LOWER(name) LIKE '%smith%' for case-insensitive matching.",
    "Arrays use square brackets, as in [1,2,3]; test for membership with column_name IN UNNEST(['value1', 'value2'])",
    "Read JSON objects and arrays with JSON_QUERY and scalars with JSON_VALUE; JSON_EXTRACT and JSON_EXTRACT_SCALAR are their legacy forms.",
    "JSON_VALUE returns NULL when the path leads to an object or an array; use JSON_QUERY there.",
    'JSONPath supports only "$", ".", and "[]": there are no wildcards, no filters and no recursive descent.',
    "Store JSON as the JSON type, not as STRING: queries then scan only the fields they need, about 97% less data.",
    "Filter window functions with QUALIFY: QUALIFY ROW_NUMBER() OVER (PARTITION BY user_id ORDER BY created_at DESC) = 1",
    "DATE_TRUNC takes the column first, unlike in PostgreSQL: DATE_TRUNC(column, MONTH)",
    "DATE_DIFF takes three arguments, the unit last: DATE_DIFF(end_date, start_date, DAY)",
    "FORMAT_DATE for date formatting: FORMAT_DATE('%Y-%m', date_col)",
    "Do date arithmetic with DATE_SUB or DATE_ADD and INTERVAL n DAY; never subtract an INTERVAL literal from a date, which BigQuery does not support.",
    "SAFE functions return NULL instead of failing: SAFE_DIVIDE(a, b), SAFE_CAST(x AS INT64)",
    "Use APPROX_COUNT_DISTINCT instead of COUNT(DISTINCT) on large datasets.",
    "CAST syntax: CAST(x AS FLOAT64) - use FLOAT64, not DOUBLE",
    "Do not cast arrays to STRING; for ARRAY<STRING> values use ARRAY_TO_STRING(array_expr, ',')",
    "Always qualify INFORMATION_SCHEMA views and never begin their name with a bare dot; find the datasets of a project through its region: `region-us`.INFORMATION_SCHEMA.SCHEMATA or `my-project.region-us`.INFORMATION_SCHEMA.SCHEMATA",
    "For the INFORMATION_SCHEMA of one dataset, name the project and the dataset, as in `my-project.my_dataset`.INFORMATION_SCHEMA.TABLES or `my-project.my_dataset`.INFORMATION_SCHEMA.COLUMNS; the query must run in the location of that dataset or region.",
  ],
  operationalTips: [
    dataFreshnessTip("CURRENT_TIMESTAMP() or CURRENT_DATE()"),
    "When a window function over grouped data orders by columns that are not grouped, group in a CTE first and apply the window function in the outer query.",
    "Cast temporal join columns to the same type (DATE, DATETIME or TIMESTAMP).",
    "Use DATE_ADD for DATE values and TIMESTAMP_ADD for TIMESTAMP values, and cast the value where needed.",
  ],
  columnNamingRules: [
    "An explicit alias names the column exactly as written: SELECT COUNT(*) AS Total gives Total.",
    "A plain column keeps its name: SELECT user_id gives user_id.",
    "Any other expression without an alias gets a generated name, f0_, f1_ and so on, in order of appearance.",
    "Only expressions without an alias are counted:",
    "- SELECT COUNT(*), SUM(amount) gives f0_ and f1_.",
    "- SELECT user_id, COUNT(*) gives user_id and f0_.",
    "- SELECT COUNT(*) AS total, SUM(amount) gives total and f0_.",
    "Give every expression an explicit AS alias.",
  ].join("\n"),
  escapeIdentifier: quoteWithBackticks,
  examples: [
    {
      prefix: "SELECT\n  event_date,\n  ",
      completion:
        "(SELECT value.string_value FROM UNNEST(event_params) WHERE key = 'page_location') AS page_location",
      suffix: "\nFROM events\nWHERE event_name = 'page_view'",
      context: {
        objective:
          "List the viewed pages with the date of each view, from Google Analytics events.",
        schema: [
          {
            name: "events",
            cols: [
              { name: "event_date", type: "STRING" },
              { name: "event_name", type: "STRING" },
              {
                name: "event_params",
                type: "ARRAY<STRUCT<key STRING, value STRUCT<string_value STRING, int_value INT64>>>",
              },
            ],
          },
        ],
      },
    },
    {
      prefix: "SELECT *\nFROM (SELECT visit_date, device_category, visits FROM daily_visits)\n",
      completion: "PIVOT (SUM(visits) FOR device_category IN ('desktop', 'mobile', 'tablet'))",
      suffix: "\nORDER BY visit_date",
      context: {
        objective: "Show the visits of each day with one column for each device category.",
        schema: [
          {
            name: "daily_visits",
            cols: [
              { name: "visit_date", type: "DATE" },
              { name: "device_category", type: "STRING" },
              { name: "visits", type: "INT64" },
            ],
          },
        ],
      },
    },
  ],
};
