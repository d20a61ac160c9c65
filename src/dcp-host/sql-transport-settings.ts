/** The SQL endpoints that the host approves and their credentials, as the environment names them. */
import { Data, Option, Schema } from "effect";
import { TextTable } from "../dcp/contract/fields.ts";
import { DcpLocalSqlTransportPolicy } from "../dcp/contract/local-sql-transport.ts";

const POLICIES = "HALVEX_DCP_LOCAL_SQL_TRANSPORT_POLICIES";
const SECRETS = "HALVEX_DCP_LOCAL_SQL_TRANSPORT_SECRETS";

export class DcpLocalSqlSettingsError extends Data.TaggedError("DcpLocalSqlSettingsError")<{
  readonly message: string;
}> {}

export function readDcpLocalSqlTransportPolicies(
  text = process.env[POLICIES],
): readonly DcpLocalSqlTransportPolicy[] {
  const message = `${POLICIES} must be a JSON list of local SQL transport policies.`;
  return text ? decode(Schema.Array(DcpLocalSqlTransportPolicy), text, message) : [];
}

export function readDcpLocalSqlTransportSecretValues(
  text = process.env[SECRETS],
): Readonly<Record<string, string>> {
  return text ? decode(TextTable, text, `${SECRETS} must be a JSON object of texts.`) : {};
}

/** The decoder's own message would quote the value, credentials included. */
function decode<Value, Json>(schema: Schema.Schema<Value, Json>, text: string, message: string) {
  return Option.getOrThrowWith(
    Schema.decodeOption(Schema.parseJson(schema))(text),
    () => new DcpLocalSqlSettingsError({ message }),
  );
}
