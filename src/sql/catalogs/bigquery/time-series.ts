/** The time series functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * A constant list of help records for sorting dates and times into buckets of equal width and for
 * filling gaps in a series. The bucket snippets number their stops against the reading order: the
 * unit comes first as a choice list, then the count, then the value. Each choice list holds the
 * units of its type, so dates start at DAY and timestamps go no higher than DAY. Without an
 * origin, buckets count from 1950-01-01, a Sunday, so 7-day buckets start on Sundays and
 * 2024-03-15 falls into the one of 2024-03-10. A width of 15 minutes puts 10:30:45 into the bucket
 * of 10:30:00.
 */
export const timeSeriesFunctions: readonly FunctionEntry[] = [
  {
    name: "DATE_BUCKET",
    signature: "DATE_BUCKET(date_in_bucket, INTERVAL int64_expression part[, origin]) -> DATE",
    description:
      "Returns the start of the bucket of the given width in which a date lies, counting from the origin or from the start of 1950.",
    example: "SELECT DATE_BUCKET(DATE '2024-03-15', INTERVAL 7 DAY)",
    snippet: "DATE_BUCKET($3, INTERVAL $2 ${1|DAY,WEEK,MONTH,QUARTER,YEAR|})$0",
  },
  {
    name: "DATETIME_BUCKET",
    signature:
      "DATETIME_BUCKET(datetime_in_bucket, INTERVAL int64_expression part[, origin]) -> DATETIME",
    description:
      "Returns the start of the bucket of the given width in which a datetime lies, counting from the origin or from the start of 1950.",
    example: "SELECT DATETIME_BUCKET(DATETIME '2024-03-15 10:30:45', INTERVAL 15 MINUTE)",
    snippet:
      "DATETIME_BUCKET($3, INTERVAL $2 ${1|DAY,HOUR,MINUTE,SECOND,WEEK,MONTH,QUARTER,YEAR,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "TIMESTAMP_BUCKET",
    signature:
      "TIMESTAMP_BUCKET(timestamp_in_bucket, INTERVAL int64_expression part[, origin]) -> TIMESTAMP",
    description:
      "Returns the start of the bucket of the given width in which a timestamp lies, counting from the origin or from the start of 1950.",
    example: "SELECT TIMESTAMP_BUCKET(TIMESTAMP '2024-03-15 10:30:45', INTERVAL 15 MINUTE)",
    snippet:
      "TIMESTAMP_BUCKET($3, INTERVAL $2 ${1|DAY,HOUR,MINUTE,SECOND,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "GAP_FILL",
    signature:
      "GAP_FILL(TABLE time_series_table, time_series_column, bucket_width[, partitioning_columns => columns][, value_columns => columns][, origin => origin][, ignore_null_values => boolean]) -> TABLE",
    description:
      "Returns a time series with one row for each bucket of the column named in quotes, filling gaps with NULL, the last value or a linear interpolation.",
    example:
      "SELECT * FROM GAP_FILL(TABLE plant.readings, ts_column => 'measured_at', bucket_width => INTERVAL 1 MINUTE)",
    snippet: "GAP_FILL(TABLE $1, $2, $3)$0",
  },
];
