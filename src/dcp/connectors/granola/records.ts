/** Schemas for the answers of Granola's API. */
import { Schema } from "effect";
import { optionalMember } from "../frame/requests.ts";

/**
 * These patterns check the input form as well as the answers. An answer with an id of another form
 * therefore fails to decode, and the run fails with it.
 */
export const NoteId = Schema.String.pipe(Schema.pattern(/^not_[A-Za-z0-9]{14}$/));
export const FolderId = Schema.String.pipe(Schema.pattern(/^fol_[A-Za-z0-9]{14}$/));

/**
 * Accepts null but not a missing member.
 */
const TextOrNull = Schema.NullOr(Schema.String);
const Person = Schema.Struct({ name: TextOrNull, email: Schema.String });
const Folder = Schema.Struct({
  id: FolderId,
  object: Schema.Literal("folder"),
  name: Schema.String,
  parent_folder_id: Schema.NullOr(FolderId),
});
/**
 * Its fields are spread into `Note`, so a change here affects both the list and the single note.
 */
const NoteSummary = Schema.Struct({
  id: NoteId,
  object: Schema.Literal("note"),
  title: TextOrNull,
  owner: Person,
  created_at: Schema.String,
  updated_at: Schema.String,
});
const CalendarEvent = Schema.Struct({
  event_title: TextOrNull,
  invitees: Schema.Array(Schema.Struct({ email: Schema.String })),
  organiser: TextOrNull,
  calendar_event_id: TextOrNull,
  scheduled_start_time: TextOrNull,
  scheduled_end_time: TextOrNull,
});
/**
 * The speaker stays nested; the columns reach into it with paths such as `speaker.source`.
 */
const TranscriptSegment = Schema.Struct({
  speaker: Schema.Struct({
    source: Schema.String,
    diarization_label: optionalMember(Schema.String),
    name: optionalMember(Schema.String),
  }),
  text: Schema.String,
  start_time: Schema.String,
  end_time: Schema.String,
});

/**
 * The transcript is optional because it is requested only for the `transcript_segments` source.
 */
export const Note = Schema.Struct({
  ...NoteSummary.fields,
  web_url: Schema.String,
  calendar_event: Schema.NullOr(CalendarEvent),
  attendees: Schema.Array(Person),
  folder_membership: Schema.Array(Folder),
  summary_text: Schema.String,
  summary_markdown: TextOrNull,
  transcript: optionalMember(Schema.NullOr(Schema.Array(TranscriptSegment))),
});
export type Note = typeof Note.Type;

/**
 * A null cursor is valid on the last page. That `hasMore` needs a new cursor is checked in
 * `walkPages`, not by this schema.
 */
export const Paging = Schema.Struct({ hasMore: Schema.Boolean, cursor: TextOrNull });
export const NotesPage = Schema.Struct({ notes: Schema.Array(NoteSummary), ...Paging.fields });
export const FoldersPage = Schema.Struct({ folders: Schema.Array(Folder), ...Paging.fields });
