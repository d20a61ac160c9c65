/** How to write SQL for Microsoft SQL Server. */
import { dataFreshnessTip, type SqlDialectProfile } from "./profile.ts";

/**
 * The first example counts with SUM over CASE because T-SQL has no FILTER clause; a region without
 * shipped orders shows 0, while a WHERE on the status would drop it. The second builds its days
 * with a recursive CTE, which takes no RECURSIVE keyword here. It starts at 1 January and adds a
 * day while the last one is before the 31st, so it ends with 31 January, after 30 steps, under the
 * default limit of 100. The CAST gives both halves of the UNION ALL the type DATE, as SQL Server
 * requires. COUNT(orders.id) skips the NULLs of the left join, so empty days show 0.
 */
export const mssql: SqlDialectProfile = {
  type: "mssql",
  displayName: "Microsoft SQL Server",
  syntaxRules: [
    "Use square brackets around identifiers: [table_name], [column name with spaces]",
    "String concatenation uses +: first_name + ' ' + last_name",
    "TOP clause for limiting results: SELECT TOP 10 * FROM table",
    "For pagination, put OFFSET 10 ROWS FETCH NEXT 10 ROWS ONLY after ORDER BY.",
    "Use GETDATE() for the current datetime, SYSDATETIME() for higher precision, and DATEADD for date arithmetic: DATEADD(day, -7, GETDATE())",
    "DATEDIFF returns the difference as an integer: DATEDIFF(day, start_date, end_date)",
    "Use LEN() for the length of a string and SUBSTRING(str, start, length) for a part of it.",
    "Replace NULL with ISNULL(column, default_value) or COALESCE(column, default_value)",
    "Use VARCHAR for ASCII text and NVARCHAR for Unicode text, whose literals take the N prefix: N'text'",
    "Window functions are supported: ROW_NUMBER() OVER (PARTITION BY dept ORDER BY salary DESC)",
    "CTEs are supported: WITH cte_name AS (SELECT ...) SELECT * FROM cte_name",
    "String matching uses LIKE with % wildcards: WHERE name LIKE '%smith%'",
    "Convert types with CAST(value AS type) or CONVERT(type, value)",
    "String functions: LEN(), SUBSTRING(), CHARINDEX(), REPLACE()",
    "Use CROSS APPLY for lateral joins and table-valued functions",
    "In SQL Server 2016 and later, read JSON scalars with JSON_VALUE(json_col, '$.key') and JSON objects and arrays with JSON_QUERY.",
    "FOR JSON PATH to output query results as JSON",
    "GO separates batches and is no statement; end the statements within a batch with semicolons.",
    "Use @@ROWCOUNT to get number of rows affected by the last statement",
  ],
  operationalTips: [
    dataFreshnessTip("GETDATE() or CURRENT_TIMESTAMP"),
    "Qualify names with their schema when a query reads from several schemas: [schema_name].[table_name]",
  ],
  columnNamingRules: [
    "An explicit alias names the column; a plain column keeps its name.",
    'Any other expression is shown with its text or with "No column name".',
    "Give every expression an explicit AS alias.",
  ].join("\n"),
  // The shared quoting helpers write double quotes or backticks, so this dialect brings its own
  // function. Only the closing bracket is doubled, because it alone could end the name early: a]b
  // becomes [a]]b], while a[b becomes [a[b]. Pass one part of a name at a time: dbo.orders as a
  // whole would become [dbo.orders], a single name with a dot in it, and not a table in a schema.
  escapeIdentifier: (identifier) => `[${identifier.replaceAll("]", "]]")}]`,
  examples: [
    {
      prefix: "SELECT region, ",
      completion: "SUM(CASE WHEN status = 'shipped' THEN 1 ELSE 0 END) AS shipped_orders",
      suffix: "\nFROM dbo.orders\nGROUP BY region",
      context: {
        objective: "Count the shipped orders of each region.",
        schema: [
          {
            name: "dbo.orders",
            cols: [
              { name: "region", type: "NVARCHAR(50)" },
              { name: "status", type: "VARCHAR(20)" },
            ],
          },
        ],
      },
    },
    {
      prefix: "WITH dates AS (\n  SELECT CAST('2025-01-01' AS DATE) AS order_date\n  UNION ALL\n  ",
      completion: "SELECT DATEADD(day, 1, order_date) FROM dates WHERE order_date < '2025-01-31'",
      suffix:
        "\n)\nSELECT dates.order_date, COUNT(orders.id) AS order_count\nFROM dates\nLEFT JOIN dbo.orders AS orders ON orders.order_date = dates.order_date\nGROUP BY dates.order_date",
      context: {
        objective: "Count the orders of each day in January 2025, days without orders included.",
        schema: [
          {
            name: "dbo.orders",
            cols: [
              { name: "id", type: "INT" },
              { name: "order_date", type: "DATE" },
            ],
          },
        ],
      },
    },
  ],
};
