/**
 * Lists a Snowflake account's warehouses, databases and roles, for users to choose from. A list
 * that cannot be read is empty.
 */
import type { Connection } from "snowflake-sdk";
import { errorMessage } from "../../../base/error-cause.ts";
import type {
  SnowflakeMetadata,
  SnowflakeRole,
} from "../../../contract/desktop-contract/warehouse.ts";
import { cellText } from "../driver.ts";
import {
  getSnowflakeConnection,
  normalizeAccount,
  releaseSnowflakeConnection,
} from "./connections.ts";
import type { SnowflakeRow } from "./sdk.ts";
import { reopenSnowflakeSignIn } from "./sign-in.ts";
import { runSnowflakeStatement } from "./statements.ts";

/** Snowflake does not allow these roles in OAuth sessions. */
const OAUTH_BLOCKED_ROLES = new Set([
  "ACCOUNTADMIN",
  "ORGADMIN",
  "GLOBALORGADMIN",
  "SECURITYADMIN",
]);

export async function discoverSnowflakeAccountMetadata(
  account: string,
): Promise<typeof SnowflakeMetadata.Type> {
  reopenSnowflakeSignIn(normalizeAccount(account));
  const connection = await getSnowflakeConnection({ account });
  try {
    return await discover(connection);
  } finally {
    releaseSnowflakeConnection(connection);
  }
}

async function discover(connection: Connection): Promise<typeof SnowflakeMetadata.Type> {
  const run = (sql: string, failureLine?: string) =>
    runSnowflakeStatement(connection, sql).catch((error: unknown): SnowflakeRow[] => {
      if (failureLine !== undefined) console.warn(failureLine, errorMessage(error));
      return [];
    });
  const [[current], warehouses, databases, granted, roles] = await Promise.all([
    run("SELECT CURRENT_WAREHOUSE() AS wh, CURRENT_DATABASE() AS db, CURRENT_ROLE() AS role"),
    run("SHOW WAREHOUSES"),
    run("SHOW DATABASES"),
    run(
      "SELECT value::STRING AS role_name FROM TABLE(FLATTEN(input => PARSE_JSON(CURRENT_AVAILABLE_ROLES())))",
      "[snowflake-oauth] CURRENT_AVAILABLE_ROLES() failed:",
    ),
    run("SHOW ROLES"),
  ]);
  const available = granted
    .map((row) => cellText(row["role_name"] ?? row["ROLE_NAME"]).replace(/^"(.*)"$/s, "$1"))
    .filter((name) => name !== "");
  return {
    currentWarehouse: cellText(current?.["WH"]) || null,
    currentDatabase: cellText(current?.["DB"]) || null,
    currentRole: cellText(current?.["ROLE"]) || null,
    warehouses: namesOf(warehouses).toSorted(),
    databases: namesOf(databases).toSorted(),
    roles: namesOf(roles)
      .toSorted((a, b) => a.localeCompare(b))
      .map((name) => ({ name, status: roleStatus(name, available) })),
  };
}

const namesOf = (rows: readonly SnowflakeRow[]) =>
  rows.map((row) => cellText(row["name"])).filter((name) => name !== "");

/** If it is unknown which roles the user has, all count as available. */
function roleStatus(name: string, available: readonly string[]): typeof SnowflakeRole.Type.status {
  if (available.length > 0 && !available.includes(name)) return "unavailable";
  return OAUTH_BLOCKED_ROLES.has(name) ? "oauth_blocked" : "available";
}
