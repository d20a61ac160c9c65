/** How to write SQL for Snowflake. */
import { dataFreshnessTip, quoteWithDoubleQuotes, type SqlDialectProfile } from "./profile.ts";

/**
 * Supplies the Snowflake counterpart of the same profile shape, with double-quote escaping and a
 * freshness tip built around CURRENT_TIMESTAMP(). Both examples have an empty suffix, so the
 * completion ends the query. In the first, the prefix already reads item.value, and the alias item
 * is defined only in the completion, so the two must be renamed together. The comma closing the
 * prefix joins each order to its own flattened basket: three items give three rows, and an order
 * with an empty basket gives none, since OUTER is not set. In the second, the ascending order
 * makes row number 1 the earliest event; descending would select the latest.
 */
export const snowflake: SqlDialectProfile = {
  type: "snowflake",
  displayName: "Snowflake",
  syntaxRules: [
    'Use double quotes around case-sensitive identifiers: "Table_Name", "Column_Name"',
    "Use ILIKE for case-insensitive matching: WHERE name ILIKE '%smith%'",
    "Write arrays as [1,2,3] and test for membership with ARRAY_CONTAINS(value, array); subscripts start at 0.",
    "Colon notation, as in json_column:key, returns a VARIANT; always cast it, with ::string or ::int, for aggregations and joins.",
    "The null of a VARIANT is not the NULL of SQL: test for SQL NULL with IS NULL and for JSON null with = parse_json('null')",
    "JSON output shows strings in double quotes unless they are cast to ::string",
    "Filter window functions with QUALIFY: QUALIFY ROW_NUMBER() OVER (PARTITION BY user_id ORDER BY created_at DESC) = 1",
    "Unnest arrays with LATERAL FLATTEN: FROM table, LATERAL FLATTEN(input => array_column) f",
    "FLATTEN drops rows whose array is empty; add OUTER => TRUE to keep them.",
    "PARSE_JSON(string) turns a string into a VARIANT, and OBJECT_CONSTRUCT builds a JSON object.",
    "Do date arithmetic with DATEADD(DAY, -7, CURRENT_DATE()) or CURRENT_DATE() - INTERVAL '7 days'",
    "DATEDIFF takes the unit first, as a string: DATEDIFF('DAY', start_date, end_date)",
    "Date formatting: TO_CHAR(date_col, 'YYYY-MM') for custom date formats",
    "There is no STRING_AGG; use LISTAGG(expr, ',') WITHIN GROUP (ORDER BY col), which returns a VARCHAR.",
  ],
  operationalTips: [
    dataFreshnessTip("CURRENT_TIMESTAMP()"),
    "Use TRY_CAST to convert strings that may be invalid to numbers, dates and times, and TRY_PARSE_JSON for JSON; do not use TRY_CAST on a value that already has the target type, because not every such cast is supported.",
    "Use APPROX_COUNT_DISTINCT for better performance on large datasets.",
  ],
  columnNamingRules: [
    "Identifiers without quotes are turned into upper case: AS total gives TOTAL; a quoted alias is kept as written.",
    "An expression without an alias is named after its text in upper case: count(*) gives COUNT(*).",
    "Give every expression an explicit AS alias.",
  ].join("\n"),
  escapeIdentifier: quoteWithDoubleQuotes,
  examples: [
    {
      prefix: "SELECT order_id, item.value:sku::string AS sku\nFROM orders, ",
      completion: "LATERAL FLATTEN(input => basket:items) item",
      suffix: "",
      context: {
        objective: "List the articles of every order from its JSON basket.",
        schema: [
          {
            name: "orders",
            cols: [
              { name: "order_id", type: "NUMBER" },
              { name: "basket", type: "VARIANT" },
            ],
          },
        ],
      },
    },
    {
      prefix: "SELECT user_id, event_name, created_at\nFROM events\n",
      completion: "QUALIFY ROW_NUMBER() OVER (PARTITION BY user_id ORDER BY created_at) = 1",
      suffix: "",
      context: {
        objective: "Show the first event of each user.",
        schema: [
          {
            name: "events",
            cols: [
              { name: "user_id", type: "NUMBER" },
              { name: "event_name", type: "VARCHAR" },
              { name: "created_at", type: "TIMESTAMP_NTZ" },
            ],
          },
        ],
      },
    },
  ],
};
