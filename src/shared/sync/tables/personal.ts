/** The data of one member of an organisation. */
import { json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

/** `reportId` is set exactly when `itemType` is "report". */
export const favorites = syncedTable("favorites", {
  userId: string(),
  itemType: string(),
  itemId: string(),
  reportId: string().optional(),
  sortOrder: number().optional(),
  title: string().optional(),
  organizationId: string(),
}).primaryKey("organizationId", "userId", "itemType", "itemId");

/** `reportId` is set exactly when `type` is "report". */
export const recentItems = syncedTable("recentItems", {
  id: string(),
  userId: string().optional(),
  type: string().optional(),
  itemId: string().optional(),
  reportId: string().optional(),
  title: string().optional(),
  shortId: string().optional(),
  flowId: string().optional(),
  status: string().optional(),
  updatedAt: number().optional(),
  lastViewedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * `status` and `seenAt` are separate columns that the schema does not tie together, so code that
 * marks an item as seen has to keep them in step. The subject is a type and an id, and the id
 * means nothing without the type.
 */
export const notificationItems = syncedTable("notificationItems", {
  id: string(),
  recipientUserId: string().optional(),
  /** "unseen" or "seen" */
  status: string().optional(),
  seenAt: number().optional(),
  subjectType: string().optional(),
  subjectId: string().optional(),
  createdAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * People and other actors are stored as pairs of a type and an id: for the assignee, the creator
 * and whoever closed the item. Compare both parts, since an id alone does not say what it belongs
 * to. The creator pair is required; the other two may be null, as on an item nobody has been
 * assigned to.
 */
export const workItems = syncedTable("workItems", {
  id: string(),
  kind: string(),
  /** "open" or "closed" */
  state: string().optional(),
  outcome: string().optional(),
  subjectType: string(),
  subjectId: string(),
  /** "user" if `assigneePrincipalId` is the id of a user. */
  assigneePrincipalType: string().optional(),
  assigneePrincipalId: string().optional(),
  createdByPrincipalType: string(),
  createdByPrincipalId: string(),
  payload: json().optional(),
  parentId: string().optional(),
  dueAt: number().optional(),
  temporalWorkflowId: string().optional(),
  temporalRunId: string().optional(),
  createdAt: number().optional(),
  closedAt: number().optional(),
  closedByPrincipalType: string().optional(),
  closedByPrincipalId: string().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * The key is `id`, not the user, so the schema does not limit a user to one row. Look preferences
 * up by `userId` and `organizationId` together, because a user may have settings in more than one
 * organisation.
 */
export const userPreferences = syncedTable("userPreferences", {
  id: string(),
  userId: string(),
  settings: json().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");
