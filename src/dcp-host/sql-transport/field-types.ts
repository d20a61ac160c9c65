/** Maps the database type of a result's column to a field type. Unknown types become "string". */
import type { DcpFieldType, DcpSqlEngine } from "../../dcp/contract/vocabularies.ts";
import { PgTypeOids } from "../../shared/pg-type-oids.ts";

export function localSqlFieldTypeCategory(oid: number): DcpFieldType {
  return categoryOf(OIDS, oid);
}

/** Ignores case, extra spaces, and everything from the first parenthesis on. */
export function localSqlNativeTypeCategory(engine: DcpSqlEngine, nativeType: string): DcpFieldType {
  const name = nativeType.split("(", 1)[0]!.trim().toUpperCase().replace(/\s+/g, " ");
  return categoryOf(NATIVE_NAMES[engine], name);
}

type Categories<Member> = Partial<Record<DcpFieldType, readonly Member[]>>;

function categoryOf<Member>(categories: Categories<Member>, member: Member): DcpFieldType {
  const types = Object.keys(categories) as DcpFieldType[];
  return types.find((type) => categories[type]?.includes(member)) ?? "string";
}

const OIDS: Categories<number> = {
  boolean: [PgTypeOids.BOOL],
  integer: [PgTypeOids.INT2, PgTypeOids.INT4, PgTypeOids.INT8],
  number: [PgTypeOids.FLOAT4, PgTypeOids.FLOAT8, PgTypeOids.NUMERIC, PgTypeOids.MONEY],
  date: [PgTypeOids.DATE],
  timestamp: [PgTypeOids.TIME, PgTypeOids.TIMETZ, PgTypeOids.TIMESTAMP, PgTypeOids.TIMESTAMPTZ],
  json: [PgTypeOids.JSON, PgTypeOids.JSONB, PgTypeOids.ARRAY, PgTypeOids.RECORD],
};

const POSTGRES: Categories<string> = {
  boolean: ["BOOL", "BOOLEAN"],
  integer: ["SMALLINT", "INT2", "INTEGER", "INT", "INT4", "BIGINT", "INT8"],
  number: ["REAL", "FLOAT4", "DOUBLE PRECISION", "FLOAT8", "NUMERIC", "DECIMAL"],
  date: ["DATE"],
  timestamp: ["TIME", "TIMESTAMP", "TIMESTAMPTZ", "TIMESTAMP WITH TIME ZONE"],
  json: ["JSON", "JSONB"],
};

const NATIVE_NAMES: Record<DcpSqlEngine, Categories<string>> = {
  postgres: POSTGRES,
  redshift: POSTGRES,
  trino: {
    boolean: ["BOOLEAN"],
    integer: ["TINYINT", "SMALLINT", "INTEGER", "INT", "BIGINT"],
    number: ["REAL", "DOUBLE", "DECIMAL"],
    date: ["DATE"],
    timestamp: ["TIME", "TIMESTAMP"],
    json: ["JSON", "ARRAY", "MAP", "ROW"],
  },
  mssql: {
    boolean: ["BIT"],
    integer: ["TINYINT", "SMALLINT", "INT", "INTEGER", "BIGINT"],
    number: ["REAL", "FLOAT", "DECIMAL", "NUMERIC", "MONEY", "SMALLMONEY"],
    date: ["DATE"],
    // In SQL Server, TIMESTAMP is not a time but the version of a row.
    timestamp: ["TIME", "DATETIME", "DATETIME2", "SMALLDATETIME", "DATETIMEOFFSET"],
    json: ["JSON", "SQL_VARIANT"],
  },
  snowflake: {
    boolean: ["BOOLEAN"],
    integer: ["INT", "INTEGER", "BIGINT", "SMALLINT", "TINYINT", "BYTEINT"],
    number: [
      "NUMBER",
      "DECIMAL",
      "NUMERIC",
      "FIXED",
      "FLOAT",
      "FLOAT4",
      "REAL",
      "FLOAT8",
      "DOUBLE",
    ],
    date: ["DATE"],
    timestamp: ["TIME", "DATETIME", "TIMESTAMP", "TIMESTAMP_NTZ", "TIMESTAMP_LTZ", "TIMESTAMP_TZ"],
    json: ["VARIANT", "OBJECT", "ARRAY"],
  },
};
