/** How to write SQL for Amazon Redshift. */
import { dataFreshnessTip, quoteWithDoubleQuotes, type SqlDialectProfile } from "./profile.ts";

/**
 * Bundles Redshift's written SQL guidance, its identifier quoting and two worked completions into
 * one constant, built once at module load. The rules and tips stay arrays, while the column naming
 * rules are joined into one newline-separated string, so a new naming rule goes in as another
 * array element. escapeIdentifier holds the function itself, uncalled. In each example prefix,
 * completion and suffix concatenate to a whole query, so the trailing space and the leading
 * newline keep tokens apart. The first sums ROWS, as the rules demand: revenues 10, 20 and 5 give
 * 10, 30 and 35. The second turns views of home, then cart, into 'home > cart'.
 */
export const redshift: SqlDialectProfile = {
  type: "redshift",
  displayName: "Amazon Redshift",
  syntaxRules: [
    "Integer division truncates, so 3/4 gives 0; cast one side first: completed::DECIMAL / total",
    "DATEDIFF counts the boundaries crossed, not the time elapsed: from December 31 to January 1 is one year.",
    "Equality ignores trailing spaces but LIKE does not; use RTRIM() with LIKE on CHAR columns.",
    "PRIMARY KEY, UNIQUE and FOREIGN KEY constraints are not enforced; data that violates them can make the planner return wrong results.",
    "ORDER BY with LIMIT returns ties in a different order on each run, because they lie on different nodes; add a tiebreaker: ORDER BY date, id",
    "Read JSON in VARCHAR columns with JSON_EXTRACT_PATH_TEXT(col, 'key'); it reaches at most 5 levels deep and parses the text again on every scan.",
    "Read JSON in SUPER columns with dot notation or brackets; it was parsed once, at ingestion, and can be up to 100 levels deep.",
    "JSON_EXTRACT_PATH_TEXT does not work on SUPER columns; use json_serialize() first, or dot notation.",
    "The elements of a JSON path are case-sensitive.",
    "There is no DISTINCT ON; number the rows in a subquery with ROW_NUMBER() OVER (PARTITION BY user_id ORDER BY created_at DESC) and keep those where the number = 1.",
    "There is no UNNEST and no LATERAL FLATTEN; expand arrays with JSON_EXTRACT_ARRAY_ELEMENT_TEXT and a numbers table or a recursive CTE.",
    "generate_series() runs only on the leader node and fails together with user tables; use a recursive CTE or a numbers table.",
    "Booleans cannot be cast to VARCHAR; use CASE WHEN flag THEN 'true' ELSE 'false' END",
    'Cast the string literals of a CASE expression to VARCHAR, and write ELSE NULL::VARCHAR too: literals without a cast have the type "unknown" and fail with "failed to find conversion function from unknown to text".',
    "Window frames can use ROWS only, not RANGE; build time-based rolling windows with a self-join on a date range.",
    "There is no ARRAY_AGG; use LISTAGG(expr, ',') WITHIN GROUP (ORDER BY col), which returns a comma-separated VARCHAR and takes its ORDER BY in the WITHIN GROUP clause.",
    "All WITHIN GROUP (ORDER BY ...) clauses of one SELECT must use the same ordering; otherwise split the query into subqueries or CTEs.",
    "LISTAGG fails, and does not truncate, when its result is longer than 65,535 bytes; use LISTAGG(DISTINCT ...) or filter first.",
    "DATEDIFF takes the unit as a keyword: DATEDIFF(day, start_date, end_date)",
    "Do date arithmetic with DATEADD(day, -7, GETDATE()) or GETDATE() - INTERVAL '7 days'",
    "CONCAT() fails on bare string literals; use || or cast the literals to VARCHAR.",
    'When schema or table names are reserved words (raw, order, group, user, default), put each of them in double quotes of its own within the qualified name: "raw"."order"',
  ],
  operationalTips: [
    dataFreshnessTip("GETDATE()"),
    "The optimizer does not look into CTEs; rewrite a slow CTE as an inline subquery.",
    "Window functions without PARTITION BY run serially on one node.",
    "APPROXIMATE COUNT(DISTINCT x) uses HyperLogLog: it is fast with few groups but can be slower than exact counting with many.",
    "GETDATE() is the start time of the statement; SYSDATE is the start time of the transaction and stays the same within it.",
    "Some correlated subqueries fail: those with the correlation inside a window function, with GROUP BY on correlated results, or with an aggregate and GROUP BY joined by IN; rewrite them as joins.",
  ],
  columnNamingRules: [
    "An alias without quotes is turned into lower case: AS Total gives total.",
    'An expression without an alias is named after its text in lower case: COUNT(*) gives "count".',
    "Give every expression an explicit AS alias.",
  ].join("\n"),
  escapeIdentifier: quoteWithDoubleQuotes,
  examples: [
    {
      prefix: "SELECT order_date, ",
      completion:
        "SUM(revenue) OVER (ORDER BY order_date ROWS UNBOUNDED PRECEDING) AS revenue_to_date",
      suffix: "\nFROM daily_revenue\nORDER BY order_date",
      context: {
        objective: "Show the revenue accumulated up to each day.",
        schema: [
          {
            name: "daily_revenue",
            cols: [
              { name: "order_date", type: "DATE" },
              { name: "revenue", type: "DECIMAL(18,2)" },
            ],
          },
        ],
      },
    },
    {
      prefix: "SELECT user_id, ",
      completion: "LISTAGG(page, ' > ') WITHIN GROUP (ORDER BY viewed_at) AS path",
      suffix: "\nFROM page_views\nGROUP BY user_id",
      context: {
        objective: "Show the pages that each user visited, in order, as one text.",
        schema: [
          {
            name: "page_views",
            cols: [
              { name: "user_id", type: "BIGINT" },
              { name: "page", type: "VARCHAR(200)" },
              { name: "viewed_at", type: "TIMESTAMP" },
            ],
          },
        ],
      },
    },
  ],
};
