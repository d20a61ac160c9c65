/**
 * The synced tables and named queries of the program that runs K-apps (artifacts made of elements).
 * They are separate from the product's own.
 */
import {
  createBuilder,
  createSchema,
  defineQueriesWithType,
  defineQuery,
  json,
  number,
  relationships,
  string,
} from "@rocicorp/zero";
import { syncedTable } from "../../shared/sync/synced-table.ts";

/**
 * Spread into each table below. Both times are optional, so a row may lack them.
 */
const times = { createdAt: number().optional(), updatedAt: number().optional() };

/**
 * The key is the pair of document and id, so two documents may hold elements of the same id, and
 * an update or a delete has to give both. Rows are flat: `parentElementId` makes the tree, and
 * `elementsForDoc` sorts by `sortOrder` across the whole document, so a reader still has to group
 * the rows by parent.
 */
const elements = syncedTable("elements", {
  id: string(),
  docId: string(),
  parentElementId: string().optional(),
  sortOrder: number(),
  kind: string(),
  tag: string().optional(),
  attrs: json(),
  text: string().optional(),
  origin: string().optional(),
  authorId: string().optional(),
  ...times,
}).primaryKey("docId", "id");

/**
 * Unlike an element, a comment is keyed by `id` alone, so it can be changed without naming its
 * document.
 */
const comments = syncedTable("comments", {
  id: string(),
  docId: string(),
  elementId: string(),
  body: string(),
  authorId: string(),
  status: string(),
  target: json().optional(),
  resolvedAt: number().optional(),
  ...times,
}).primaryKey("id");

/**
 * `currentVersionId` and `currentSnapshotId` may be absent, and the relationships below then find
 * no row. An app with status "deleted" keeps its row here, but `appMetadataForId` leaves it out.
 */
const apps = syncedTable("apps", {
  id: string(),
  name: string().optional(),
  definition: json(),
  storageKeyPrefix: string(),
  status: string(),
  currentVersionId: string().optional(),
  currentSnapshotId: string().optional(),
  ...times,
}).primaryKey("id");

const appVersions = syncedTable("appVersions", {
  id: string(),
  familyId: string(),
  parentVersionId: string().optional(),
  contentFingerprint: string(),
  definition: json(),
  createdByAppId: string().optional(),
  ...times,
}).primaryKey("id");

const appSnapshots = syncedTable("appSnapshots", {
  id: string(),
  appId: string(),
  versionId: string(),
  storagePrefix: string(),
  ...times,
}).primaryKey("id");

/**
 * The relationship names are those that `appMetadataForId` passes to `related`, so they must
 * change together. With both legacy flags off, reads and writes go through defined queries and
 * mutators.
 */
export const appRuntimeSchema = createSchema({
  tables: [elements, comments, apps, appVersions, appSnapshots],
  relationships: [
    relationships(apps, ({ one }) => ({
      currentVersion: one({
        sourceField: ["currentVersionId"],
        destField: ["id"],
        destSchema: appVersions,
      }),
      currentSnapshot: one({
        sourceField: ["currentSnapshotId"],
        destField: ["id"],
        destSchema: appSnapshots,
      }),
    })),
  ],
  enableLegacyQueries: false,
  enableLegacyMutators: false,
});
export type AppRuntimeSchema = typeof appRuntimeSchema;

const from = createBuilder(appRuntimeSchema);
/**
 * These queries take a bare string as their argument, not an object with a field.
 */
type ById = { readonly args: string };

/** @public */
export const appRuntimeQueries = defineQueriesWithType<AppRuntimeSchema>()({
  elementsForDoc: defineQuery(({ args: docId }: ById) =>
    from.elements.where("docId", docId).orderBy("sortOrder", "asc"),
  ),
  commentsForDoc: defineQuery(({ args: docId }: ById) => from.comments.where("docId", docId)),
  appMetadataForId: defineQuery(({ args: id }: ById) =>
    from.apps
      .where("id", id)
      .where("status", "!=", "deleted")
      .related("currentVersion")
      .related("currentSnapshot")
      .one(),
  ),
});
