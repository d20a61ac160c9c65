/** How to write SQL for Databricks. */
import { dataFreshnessTip, quoteWithBackticks, type SqlDialectProfile } from "./profile.ts";

/**
 * The two difference functions take their dates in opposite order: datediff has the end first,
 * timestampdiff the start. The first example follows the freshness tip: a CTE finds the newest
 * order, and the cross join puts its single row beside each order. timestampdiff counts whole
 * days, so the newest order gives 0, an order 89 days older is counted, and one 90 days older is
 * not. In the second, explode makes one row per array element, with the struct in `item`, whose
 * fields the outer query reads. An order whose array is empty or NULL yields no row.
 */
export const databricks: SqlDialectProfile = {
  type: "databricks",
  displayName: "Databricks SQL",
  syntaxRules: [
    "Use backticks around identifiers with special characters and around reserved words: `order-items`, `group`",
    "String literals use single quotes: WHERE status = 'active'",
    "Use date_trunc with a string unit: date_trunc('month', created_at)",
    "DATEDIFF takes two arguments and returns days: datediff(end_date, start_date)",
    "TIMESTAMPDIFF takes its unit as a keyword without quotes: timestampdiff(DAY, start_ts, end_ts)",
    "Add and subtract days with date_add(date_col, 7) and date_sub(date_col, 7)",
    "Use add_months for month arithmetic and months_between for the difference in months.",
    "Use element_at(collection, key_or_index) for safer access to arrays and maps.",
    "Use explode or posexplode to unnest arrays, and inline for array<struct> columns.",
    "Read JSON with get_json_object(json_col, '$.path') or with from_json and an explicit schema.",
    "Use try_cast(value AS TYPE) for messy strings.",
    "Aggregate conditionally with SUM(CASE WHEN condition THEN 1 ELSE 0 END) or count_if(condition)",
    "Aggregate strings with array_join(collect_list(expr), ','), or with collect_set in its place for distinct values.",
  ],
  operationalTips: [
    dataFreshnessTip("current_timestamp() or current_date()"),
    "Write the datetime units of timestampdiff and date_diff as keywords, such as DAY, not as quoted strings.",
    "Cast explicitly with to_date or to_timestamp when joining timestamps and dates.",
  ],
  columnNamingRules: [
    "An explicit alias names the column; a plain column keeps its name.",
    "Any other expression gets a name that the engine generates from its text, such as count(1).",
    "Give every expression an explicit AS alias.",
  ].join("\n"),
  escapeIdentifier: quoteWithBackticks,
  examples: [
    {
      prefix:
        "WITH latest AS (SELECT max(created_at) AS latest_at FROM orders)\nSELECT count(*) AS recent_orders\nFROM orders CROSS JOIN latest\nWHERE ",
      completion: "timestampdiff(DAY, created_at, latest_at) < 90",
      suffix: "",
      context: {
        objective: "Count the orders of the last 90 days up to the newest order.",
        schema: [
          {
            name: "orders",
            cols: [
              { name: "order_id", type: "BIGINT" },
              { name: "created_at", type: "TIMESTAMP" },
            ],
          },
        ],
      },
    },
    {
      prefix: "SELECT order_id, item.sku, item.quantity\nFROM (\n  SELECT order_id, ",
      completion: "explode(items) AS item",
      suffix: "\n  FROM orders\n)",
      context: {
        objective: "List the items of every order, one row for each item.",
        schema: [
          {
            name: "orders",
            cols: [
              { name: "order_id", type: "BIGINT" },
              { name: "items", type: "ARRAY<STRUCT<sku: STRING, quantity: INT>>" },
            ],
          },
        ],
      },
    },
  ],
};
