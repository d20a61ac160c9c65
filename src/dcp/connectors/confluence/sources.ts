/** Confluence's sources and their columns. */
import { type Column, column, flag, integer, text, timestampText } from "../frame/columns.ts";
import type { SourceTexts } from "../frame/source-definitions.ts";
import type { ConfluenceField } from "./input.ts";

/**
 * Describes each source as data, so that one generic reader can serve them all. A profile names
 * the endpoint, the form fields that apply and the columns, and the connector derives its
 * manifest, query, schema and rows from these. Column groups that several sources have in common
 * are defined once and spread into the lists. A new source of the same list shape therefore needs
 * a profile here, and no reading code of its own.
 */
export interface ConfluenceSource extends SourceTexts {
  /**
   * Appended directly to the connection's base URL, so it needs its leading slash: `/wiki/api/v2`
   * and `/pages` give `/wiki/api/v2/pages`.
   */
  readonly endpoint: string;
  /**
   * A field missing from this list is blanked during normalization, even if the user filled it in.
   * Without `bodyFormat`, the format becomes `none` and no body is requested. maxRows need not be
   * listed, as it is read for every source.
   */
  readonly usedFields: readonly ConfluenceField[];
  /** Query parameter for the ids, if not `id`. */
  readonly idParameter?: string;
  /**
   * Used for both the declared schema and the reading of rows, so an edit here changes the two
   * together.
   */
  readonly columns: readonly Column[];
}

/**
 * The last argument is a path into the nested record: `{ version: { number: 3 } }` gives a
 * version_number of 3. Without a path, the column's own name is looked up.
 */
const version = [
  column("version_number", integer, "version.number"),
  column("version_created_at", timestampText, "version.createdAt"),
  column("version_author_id", text, "version.authorId"),
  column("version_message", text, "version.message"),
  column("version_minor_edit", flag, "version.minorEdit"),
];
/** A record has a body for each format. The connector keeps only the one in the chosen format. */
const body = [
  column("body_representation", text, "body.representation"),
  column("body_value", text, "body.value"),
];
/**
 * Kept apart from the group below because spaces and comments have this link alone, without the
 * edit and short links.
 */
const webui = column("webui", text, "_links.webui");
const links = [
  webui,
  column("editui", text, "_links.editui"),
  column("tinyui", text, "_links.tinyui"),
];
/**
 * The leading columns that footer and inline comments share. Each source adds its own columns
 * after them, and the place of a spread decides the column order.
 */
const comment = [
  column("id", text),
  column("status", text),
  column("title", text),
  column("page_id", text, "pageId"),
  column("blog_post_id", text, "blogPostId"),
];

/**
 * The keys become the source keys in the manifest, the rendered line and the fingerprint, so
 * renaming one changes all three. `spaces` is also compared by name when the query is built: it
 * gets a single status and asks for plain descriptions, which the two `description.plain` columns
 * rely on. The ids travel under different parameter names: `ids` for spaces, `label-id` for labels
 * and the default `id` for pages and blog posts.
 */
export const confluenceSourceProfiles: Readonly<Record<string, ConfluenceSource>> = {
  spaces: {
    label: "Spaces",
    description: "Confluence spaces and ownership metadata.",
    notes:
      "Snapshot of spaces visible to the connected Atlassian user. Join pages and blog posts on space_id.",
    endpoint: "/spaces",
    usedFields: ["ids", "statuses"],
    idParameter: "ids",
    columns: [
      column("id", text),
      column("key", text),
      column("name", text),
      column("type", text),
      column("status", text),
      column("author_id", text, "authorId"),
      column("space_owner_id", text, "spaceOwnerId"),
      column("current_active_alias", text, "currentActiveAlias"),
      column("created_at", timestampText, "createdAt"),
      column("homepage_id", text, "homepageId"),
      column("description_representation", text, "description.plain.representation"),
      column("description_value", text, "description.plain.value"),
      webui,
    ],
  },
  pages: {
    label: "Pages",
    description: "Confluence pages with hierarchy, versions, and raw bodies.",
    notes:
      "Snapshot of visible pages. Bodies remain raw storage or ADF strings and must not be rendered as trusted HTML.",
    endpoint: "/pages",
    usedFields: ["ids", "spaceIds", "statuses", "title", "subtype", "bodyFormat"],
    columns: [
      column("id", text),
      column("space_id", text, "spaceId"),
      column("parent_id", text, "parentId"),
      column("parent_type", text, "parentType"),
      column("position", integer),
      column("status", text),
      column("title", text),
      column("subtype", text),
      column("author_id", text, "authorId"),
      column("owner_id", text, "ownerId"),
      column("last_owner_id", text, "lastOwnerId"),
      column("created_at", timestampText, "createdAt"),
      ...version,
      ...body,
      ...links,
    ],
  },
  blog_posts: {
    label: "Blog posts",
    description: "Confluence blog posts with versions and raw bodies.",
    notes:
      "Snapshot of visible blog posts. Join to spaces on space_id and comments on blog_post_id.",
    endpoint: "/blogposts",
    usedFields: ["ids", "spaceIds", "statuses", "title", "bodyFormat"],
    columns: [
      column("id", text),
      column("space_id", text, "spaceId"),
      column("status", text),
      column("title", text),
      column("author_id", text, "authorId"),
      column("created_at", timestampText, "createdAt"),
      ...version,
      ...body,
      ...links,
    ],
  },
  footer_comments: {
    label: "Footer comments",
    description: "Footer comments and threaded replies on Confluence content.",
    notes:
      "Tenant-wide snapshot of visible footer comments. Join on page_id, blog_post_id, or parent_comment_id.",
    endpoint: "/footer-comments",
    usedFields: ["bodyFormat"],
    columns: [
      ...comment,
      column("attachment_id", text, "attachmentId"),
      column("custom_content_id", text, "customContentId"),
      column("parent_comment_id", text, "parentCommentId"),
      ...version,
      ...body,
      webui,
    ],
  },
  inline_comments: {
    label: "Inline comments",
    description: "Inline comments, highlighted text, and resolution state.",
    notes:
      "Tenant-wide snapshot of visible inline comments, including selection and resolution metadata.",
    endpoint: "/inline-comments",
    usedFields: ["bodyFormat"],
    columns: [
      ...comment,
      column("parent_comment_id", text, "parentCommentId"),
      ...version,
      ...body,
      column("resolution_last_modifier_id", text, "resolutionLastModifierId"),
      column("resolution_last_modified_at", timestampText, "resolutionLastModifiedAt"),
      column("resolution_status", text, "resolutionStatus"),
      column("inline_marker_ref", text, "properties.inlineMarkerRef"),
      column("inline_original_selection", text, "properties.inlineOriginalSelection"),
      webui,
    ],
  },
  labels: {
    label: "Labels",
    description: "Confluence label dictionary.",
    notes:
      "Snapshot of visible labels. Content-label relationships are intentionally excluded because REST v2 exposes them through per-content endpoints.",
    endpoint: "/labels",
    usedFields: ["ids", "labelPrefixes"],
    idParameter: "label-id",
    columns: [column("id", text), column("name", text), column("prefix", text)],
  },
};
