/** The date and time functions of Microsoft SQL Server. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the functions that read the clock and that build, shift or take apart dates. A
 * datepart such as day is a bare word in T-SQL, so its tab stop has no quotes. DATEDIFF counts
 * crossed boundaries, not elapsed time: from 2023-12-31 to 2024-01-01 it gives 1 for year. The
 * DATEDIFF_BIG example comes to 763,776,000,000 milliseconds, far beyond int. Fractions depend on
 * the precision: 500 with 3 and 5 with 1 both mean half a second. At 12:00 +00:00, SWITCHOFFSET to
 * -05:00 shows 07:00, while TODATETIMEOFFSET keeps the clock reading. CURRENT_TIMESTAMP takes no
 * parentheses, hence its snippet has none.
 */
export const dateTimeFunctions: readonly FunctionEntry[] = [
  {
    name: "GETDATE",
    signature: "GETDATE() -> datetime",
    description:
      "Returns the current date and time in the server's time zone, exact to about 3 milliseconds.",
    example: "SELECT GETDATE()",
    snippet: "GETDATE()$0",
  },
  {
    name: "GETUTCDATE",
    signature: "GETUTCDATE() -> datetime",
    description: "Returns the current date and time in UTC, exact to about 3 milliseconds.",
    example: "SELECT GETUTCDATE()",
    snippet: "GETUTCDATE()$0",
  },
  {
    name: "SYSDATETIME",
    signature: "SYSDATETIME() -> datetime2(7)",
    description:
      "Returns the current date and time in the server's time zone, with seven fractional digits.",
    example: "SELECT SYSDATETIME()",
    snippet: "SYSDATETIME()$0",
  },
  {
    name: "SYSUTCDATETIME",
    signature: "SYSUTCDATETIME() -> datetime2(7)",
    description: "Returns the current date and time in UTC, with seven fractional digits.",
    example: "SELECT SYSUTCDATETIME()",
    snippet: "SYSUTCDATETIME()$0",
  },
  {
    name: "SYSDATETIMEOFFSET",
    signature: "SYSDATETIMEOFFSET() -> datetimeoffset(7)",
    description:
      "Returns the current date and time with the server's offset from UTC, with seven fractional digits.",
    example: "SELECT SYSDATETIMEOFFSET()",
    snippet: "SYSDATETIMEOFFSET()$0",
  },
  {
    name: "CURRENT_TIMESTAMP",
    signature: "CURRENT_TIMESTAMP -> datetime",
    description:
      "Returns the server's current date and time. It is the standard spelling of GETDATE().",
    example: "SELECT CURRENT_TIMESTAMP",
    snippet: "CURRENT_TIMESTAMP$0",
  },
  {
    name: "DATEADD",
    signature: "DATEADD(datepart, number, expression) -> same as expression",
    description:
      "Adds a number of units such as days or months to a date or time; a negative number goes back. A date written as text gives a datetime.",
    example: "SELECT DATEADD(day, 7, '2024-03-15')",
    snippet: "DATEADD($1, $2, $3)$0",
  },
  {
    name: "DATEDIFF",
    signature: "DATEDIFF(datepart, start, end) -> int",
    description:
      "Counts the boundaries of the unit that are crossed from start to end; negative when the end is earlier.",
    example: "SELECT DATEDIFF(day, '2024-03-01', '2024-03-15')",
    snippet: "DATEDIFF($1, $2, $3)$0",
  },
  {
    name: "DATEDIFF_BIG",
    signature: "DATEDIFF_BIG(datepart, start, end) -> bigint",
    description:
      "Counts the boundaries of the unit from start to end like DATEDIFF, for results beyond the range of int.",
    example: "SELECT DATEDIFF_BIG(millisecond, '2000-01-01', '2024-03-15')",
    snippet: "DATEDIFF_BIG($1, $2, $3)$0",
  },
  {
    name: "DATEFROMPARTS",
    signature: "DATEFROMPARTS(year, month, day) -> date",
    description: "Builds a date from its three numbers and fails when there is no such day.",
    example: "SELECT DATEFROMPARTS(2024, 3, 15)",
    snippet: "DATEFROMPARTS($1, $2, $3)$0",
  },
  {
    name: "DATETIME2FROMPARTS",
    signature:
      "DATETIME2FROMPARTS(year, month, day, hour, minute, seconds, fractions, precision) -> datetime2",
    description:
      "Builds a datetime2 from numbers. The precision says how many decimal places the fractions stand for.",
    example: "SELECT DATETIME2FROMPARTS(2024, 3, 15, 10, 30, 45, 500, 3)",
    snippet: "DATETIME2FROMPARTS($1, $2, $3, $4, $5, $6, $7, $8)$0",
  },
  {
    name: "DATETIMEFROMPARTS",
    signature:
      "DATETIMEFROMPARTS(year, month, day, hour, minute, seconds, milliseconds) -> datetime",
    description: "Builds a datetime from its seven numbers.",
    example: "SELECT DATETIMEFROMPARTS(2024, 3, 15, 10, 30, 45, 0)",
    snippet: "DATETIMEFROMPARTS($1, $2, $3, $4, $5, $6, $7)$0",
  },
  {
    name: "DATETIMEOFFSETFROMPARTS",
    signature:
      "DATETIMEOFFSETFROMPARTS(year, month, day, hour, minute, seconds, fractions, hour_offset, minute_offset, precision) -> datetimeoffset",
    description: "Builds a date and time with an offset from UTC out of numbers.",
    example: "SELECT DATETIMEOFFSETFROMPARTS(2024, 3, 15, 10, 30, 45, 0, 5, 30, 0)",
    snippet: "DATETIMEOFFSETFROMPARTS($1, $2, $3, $4, $5, $6, $7, $8, $9, $10)$0",
  },
  {
    name: "DATENAME",
    signature: "DATENAME(datepart, date) -> nvarchar",
    description:
      "Returns one field of a date as text; months and weekdays come by name, in the session's language.",
    example: "SELECT DATENAME(month, '2024-03-15')",
    snippet: "DATENAME($1, $2)$0",
  },
  {
    name: "DATEPART",
    signature: "DATEPART(datepart, date) -> int",
    description: "Returns one field of a date or time, such as the year or the hour, as a number.",
    example: "SELECT DATEPART(quarter, '2024-03-15')",
    snippet: "DATEPART($1, $2)$0",
  },
  {
    name: "DATETRUNC",
    signature: "DATETRUNC(datepart, expression) -> same as expression",
    description:
      "Returns the start of the unit, such as the day or the month, in which a time lies.",
    example: "SELECT DATETRUNC(month, GETDATE())",
    snippet: "DATETRUNC($1, $2)$0",
  },
  {
    name: "DAY",
    signature: "DAY(date) -> int",
    description: "Returns the day of the month, from 1 to 31.",
    example: "SELECT DAY('2024-03-15')",
    snippet: "DAY($1)$0",
  },
  {
    name: "EOMONTH",
    signature: "EOMONTH(start_date [, months_to_add]) -> date",
    description:
      "Returns the last day of the date's month, or of the month that many months later.",
    example: "SELECT EOMONTH('2024-03-15', 1)",
    snippet: "EOMONTH($1)$0",
  },
  {
    name: "ISDATE",
    signature: "ISDATE(expression) -> int",
    description:
      "Returns 1 when a text can be read as a datetime, otherwise 0, also for NULL and for years before 1753.",
    example: "SELECT ISDATE('2024-02-30')",
    snippet: "ISDATE($1)$0",
  },
  {
    name: "MONTH",
    signature: "MONTH(date) -> int",
    description: "Returns the month of a date, from 1 to 12.",
    example: "SELECT MONTH('2024-03-15')",
    snippet: "MONTH($1)$0",
  },
  {
    name: "SMALLDATETIMEFROMPARTS",
    signature: "SMALLDATETIMEFROMPARTS(year, month, day, hour, minute) -> smalldatetime",
    description: "Builds a smalldatetime, which has no seconds, from its five numbers.",
    example: "SELECT SMALLDATETIMEFROMPARTS(2024, 3, 15, 10, 30)",
    snippet: "SMALLDATETIMEFROMPARTS($1, $2, $3, $4, $5)$0",
  },
  {
    name: "SWITCHOFFSET",
    signature: "SWITCHOFFSET(datetimeoffset, time_zone) -> datetimeoffset",
    description: "Shows the same instant with another offset from UTC.",
    example: "SELECT SWITCHOFFSET(SYSDATETIMEOFFSET(), '-05:00')",
    snippet: "SWITCHOFFSET($1, '$2')$0",
  },
  {
    name: "TIMEFROMPARTS",
    signature: "TIMEFROMPARTS(hour, minute, seconds, fractions, precision) -> time",
    description:
      "Builds a time of day from numbers. The precision says how many decimal places the fractions stand for.",
    example: "SELECT TIMEFROMPARTS(10, 30, 45, 5, 1)",
    snippet: "TIMEFROMPARTS($1, $2, $3, $4, $5)$0",
  },
  {
    name: "TODATETIMEOFFSET",
    signature: "TODATETIMEOFFSET(datetime, time_zone) -> datetimeoffset",
    description: "Attaches an offset from UTC to a local time without changing its clock reading.",
    example: "SELECT TODATETIMEOFFSET(SYSDATETIME(), '+01:00')",
    snippet: "TODATETIMEOFFSET($1, '$2')$0",
  },
  {
    name: "YEAR",
    signature: "YEAR(date) -> int",
    description: "Returns the year of a date as a number.",
    example: "SELECT YEAR('2024-03-15')",
    snippet: "YEAR($1)$0",
  },
];
