/** Validates the SQL and the named parameters that a user enters for a Known-SQL source. */
import { isPlainRecord } from "../../base/untyped-values.ts";
import type { DcpSqlParameters } from "../contract/local-sql-transport.ts";
import { ownMember } from "./json-object.ts";
import { DcpAuthoredSqlRuntimeError } from "./runtime-errors.ts";

export interface KnownSqlInput {
  readonly sql: string;
  /** The SQL contains each parameter as a colon and its name, such as `:day`. */
  readonly parameters: DcpSqlParameters;
}

export function normalizeKnownSqlInput(
  { sqlField, parametersField }: { readonly sqlField: string; readonly parametersField: string },
  input: unknown,
): KnownSqlInput {
  if (!isPlainRecord(input)) refuse("Known SQL source input must be an object");

  const sql = ownMember(input, sqlField);
  if (typeof sql !== "string" || sql.trim() === "") {
    refuse(`Input field ${sqlField} must contain SQL`);
  }
  if (holdsSqlTemplate(sql)) {
    refuse("SQL templates are not allowed; use named parameters and a separate parameters object");
  }

  const parameters = ownMember(input, parametersField) ?? {};
  if (!isPlainRecord(parameters)) {
    refuse(`Input field ${parametersField} must be a parameter object`);
  }
  for (const [name, value] of Object.entries(parameters)) {
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) refuse(`Invalid SQL parameter name ${name}`);
    if (!(Array.isArray(value) ? value.every(isScalar) : isScalar(value))) {
      refuse(`SQL parameter ${name} has an unsupported value type`);
    }
  }
  return { sql: sql.trim(), parameters: { ...parameters } as DcpSqlParameters };
}

/** Templates in SQL are refused, since the text inserted into them would run as SQL. */
export function holdsSqlTemplate(sql: string): boolean {
  return /\{\{|\}\}|\$\{/.test(sql);
}

function isScalar(value: unknown): boolean {
  return (
    value === null ||
    typeof value === "string" ||
    typeof value === "boolean" ||
    Number.isFinite(value)
  );
}

function refuse(message: string): never {
  throw new DcpAuthoredSqlRuntimeError({ message });
}
