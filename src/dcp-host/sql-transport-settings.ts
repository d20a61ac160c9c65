/** Reads the approved SQL endpoints and their credentials from environment variables. */
import { Data, Either, ParseResult, Schema } from "effect";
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
  const rule = `${POLICIES} must be a JSON list of local SQL transport policies.`;
  return text ? decode(Schema.Array(DcpLocalSqlTransportPolicy), text, rule) : [];
}

export function readDcpLocalSqlTransportSecretValues(
  text = process.env[SECRETS],
): Readonly<Record<string, string>> {
  return text ? decode(TextTable, text, `${SECRETS} must be a JSON object of texts.`) : {};
}

/**
 * Throws an error that names the invalid fields. The decoder's own message would quote their
 * values, including credentials.
 */
function decode<Value, Json>(schema: Schema.Schema<Value, Json>, text: string, rule: string) {
  const decoded = Schema.decodeEither(Schema.parseJson(schema), { errors: "all" })(text);
  if (Either.isRight(decoded)) return decoded.right;
  const faults = ParseResult.ArrayFormatter.formatErrorSync(decoded.left)
    .filter(({ path }) => path.length > 0)
    .map(
      ({ _tag, path }) => `${path.join(".")} is ${_tag === "Missing" ? "missing" : "not valid"}`,
    );
  const message = faults.length > 0 ? `${rule} ${[...new Set(faults)].join(", ")}.` : rule;
  throw new DcpLocalSqlSettingsError({ message });
}
