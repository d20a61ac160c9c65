/** Builds the prompt that tells an agent how to write SQL in a given dialect. */
import { Data } from "effect";
import { isSupportedSqlDialect, type SqlDialect } from "./dialect-keys.ts";
import { bigquery } from "./dialect-profiles/bigquery.ts";
import { databricks } from "./dialect-profiles/databricks.ts";
import { mssql } from "./dialect-profiles/mssql.ts";
import { postgres } from "./dialect-profiles/postgres.ts";
import type { SqlDialectProfile } from "./dialect-profiles/profile.ts";
import { redshift } from "./dialect-profiles/redshift.ts";
import { snowflake } from "./dialect-profiles/snowflake.ts";
import { starrocks } from "./dialect-profiles/starrocks.ts";
import { trino } from "./dialect-profiles/trino.ts";

/** Throws `UnsupportedSqlDialectError` for a dialect without a profile. */
export function buildSqlDialectPrompt(key: string): string {
  // An unknown key throws here, before any text is built. The tags below use `key` and not the
  // profile's `type`, which is "postgres" for `local` too.
  const { displayName, operationalTips, syntaxRules } = getSqlDialectProfile(key);
  // The blocks are joined by a blank line, but tips and rules by single line breaks, so no tip or
  // rule may contain a blank line. Rules are numbered from 1 by their position in the profile, so
  // inserting one renumbers those after it.
  return [
    `Output should be only valid ${displayName} SQL.`,
    SELECT_FIRST,
    operationalTips.join("\n"),
    [
      `<${key}_rules>`,
      ...syntaxRules.map((rule, index) => `${index + 1}. ${rule}`),
      `</${key}_rules>`,
    ].join("\n"),
  ].join("\n\n");
}

export function getSqlDialectProfile(key: string): SqlDialectProfile {
  // The check narrows `key` to `SqlDialect`, which the lookup below needs to compile. It also
  // stops inherited names such as "toString", for which a plain object would return something that
  // is no profile.
  if (!isSupportedSqlDialect(key)) {
    throw new UnsupportedSqlDialectError({
      message: `Unsupported database type: ${key}`,
      dbType: key,
    });
  }
  return sqlDialectProfiles[key];
}

/**
 * The tag lets Effect code catch this error by name, apart from other failures. `dbType` holds the
 * rejected key unchanged, so a handler need not parse the message.
 */
export class UnsupportedSqlDialectError extends Data.TaggedError("UnsupportedSqlDialectError")<{
  readonly message: string;
  readonly dbType: string;
}> {}

/**
 * This constant and the record below are declared after the functions that read them. That works
 * because the functions read them when called, so nothing may call them while this module is still
 * loading.
 */
const SELECT_FIRST =
  "Concentrate on SELECT queries for data analysis. Write DDL (CREATE, ALTER, DROP) or DML (INSERT, UPDATE, DELETE) only when explicitly asked to, because the database role may only have read permissions.";

/**
 * The Record type demands a profile for each key in `SQL_DIALECTS`, so a dialect added there does
 * not compile until it has an entry here. `local` and `postgres` are the same object: a change to
 * one profile changes both prompts.
 */
const sqlDialectProfiles: Readonly<Record<SqlDialect, SqlDialectProfile>> = {
  postgres,
  local: postgres,
  bigquery,
  snowflake,
  redshift,
  databricks,
  starrocks,
  trino,
  mssql,
};
