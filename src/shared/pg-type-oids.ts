/** PostgreSQL type OIDs. They describe the column types of every result, wherever it came from. */
export const PgTypeOids = {
  BOOL: 16,
  INT2: 21,
  INT4: 23,
  INT8: 20,
  FLOAT4: 700,
  FLOAT8: 701,
  NUMERIC: 1700,
  MONEY: 790,
  OID: 26,
  /** The OID of blank-padded text, not that of PostgreSQL's single-byte "char". */
  CHAR: 1042,
  VARCHAR: 1043,
  TEXT: 25,
  NAME: 19,
  BPCHAR: 1042,
  BYTEA: 17,
  DATE: 1082,
  TIME: 1083,
  TIMETZ: 1266,
  TIMESTAMP: 1114,
  TIMESTAMPTZ: 1184,
  INTERVAL: 1186,
  JSON: 114,
  JSONB: 3802,
  UUID: 2950,
  XML: 142,
  ARRAY: 2277,
  RECORD: 2249,
  INET: 869,
  CIDR: 650,
  MACADDR: 829,
  POINT: 600,
  LSEG: 601,
  PATH: 602,
  BOX: 603,
  POLYGON: 604,
  LINE: 628,
  CIRCLE: 718,
  BIT: 1560,
  VARBIT: 1562,
  TSVECTOR: 3614,
  TSQUERY: 3615,
} as const;
export type PgTypeOid = (typeof PgTypeOids)[keyof typeof PgTypeOids];

/** Returns the OID for a plugin's semantic column type. Unknown types become text. */
export function postgresTypeOidForColumnType(type: unknown): PgTypeOid {
  switch (type) {
    case "boolean":
      return PgTypeOids.BOOL;
    case "integer":
      return PgTypeOids.INT8;
    case "number":
      return PgTypeOids.FLOAT8;
    case "date":
      return PgTypeOids.DATE;
    case "timestamp":
      return PgTypeOids.TIMESTAMPTZ;
    case "json":
      return PgTypeOids.JSONB;
    default:
      return PgTypeOids.TEXT;
  }
}
