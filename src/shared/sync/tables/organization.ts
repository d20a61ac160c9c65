/** The members, settings and statuses of an organisation. */
import { boolean, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

/**
 * The key is the pair, so one user can be a member of several organisations with one row in each.
 */
export const organizationMemberIdentities = syncedTable("organizationMemberIdentities", {
  userId: string(),
  organizationId: string(),
}).primaryKey("organizationId", "userId");

/**
 * One row per organisation, with none of the settings themselves declared.
 */
export const organizationSettings = syncedTable("organizationSettings", {
  organizationId: string(),
}).primaryKey("organizationId");

/**
 * `key` is unique within an organisation, not across them.
 */
export const appStatuses = syncedTable("appStatuses", {
  key: string(),
  value: boolean(),
  organizationId: string(),
}).primaryKey("organizationId", "key");
