/**
 * Records the edits of an element document that the product has not processed yet: when, by whom,
 * and whether by an AI.
 */

/** Returns a PostgreSQL statement and its parameters. */
export function artifactElementDocActivityUpsert(edit: {
  readonly docId: string;
  readonly orgId: string;
  readonly authorId: string | null;
  readonly isAiEdit: boolean;
  /** An ISO 8601 time. Defaults to the current time. */
  readonly now?: string | undefined;
}): { readonly text: string; readonly params: readonly unknown[] } {
  const { docId, orgId, authorId, isAiEdit, now = new Date().toISOString() } = edit;
  return {
    // Without the cast of `$4` to text, a database driver could encode the JSON twice, and the
    // column would contain a string, not a list.
    text: `
insert into artifact_element_doc_activity as activity (
  doc_id, organization_id, last_edit_at, pending_author_ids, pending_has_ai_edit,
  created_at, updated_at
)
values ($1, $2, $3::timestamptz, $4::text::jsonb, $5, $3::timestamptz, $3::timestamptz)
on conflict (doc_id) do update set
  last_edit_at = excluded.last_edit_at,
  updated_at = excluded.updated_at,
  pending_has_ai_edit = activity.pending_has_ai_edit or excluded.pending_has_ai_edit,
  pending_author_ids = (
    select coalesce(jsonb_agg(distinct author), '[]'::jsonb)
    from jsonb_array_elements(activity.pending_author_ids || excluded.pending_author_ids) author
  )`,
    params: [docId, orgId, now, JSON.stringify(authorId === null ? [] : [authorId]), isAiEdit],
  };
}
