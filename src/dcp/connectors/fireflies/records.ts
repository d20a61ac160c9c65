/**
 * The fields requested for Fireflies' transcripts and users. All must be present in an answer, but
 * most can be null.
 */
import { Schema } from "effect";

/**
 * These leaf shapes accept null but not a missing member. In the query they add nothing after the
 * field's name, not even for a list of texts.
 */
const Text = Schema.NullOr(Schema.String);
const Texts = Schema.NullOr(Schema.Array(Schema.String));
const Amount = Schema.NullOr(Schema.Number);
const Flag = Schema.NullOr(Schema.Boolean);
/**
 * `one` and `many` produce the same selection, since GraphQL does not mark lists in a query. Only
 * decoding tells an object from a list, so the wrong choice shows up when an answer arrives.
 */
const one = <Fields extends Schema.Struct.Fields>(fields: Fields) =>
  Schema.NullOr(Schema.Struct(fields));
const many = <Fields extends Schema.Struct.Fields>(fields: Fields) =>
  Schema.NullOr(Schema.Array(Schema.Struct(fields)));

/**
 * Shared by `Transcript` and `TranscriptSummary`, so a field added here is requested by both
 * queries.
 */
const MeetingInfo = one({ silent_meeting: Flag, summary_status: Text, fred_joined: Flag });

/**
 * Property names are sent to the vendor as they stand, so they can't be renamed here; columns do
 * that through their paths, as `duration_minutes` does for `duration`. The members of
 * `meeting_attendance` typed as plain strings may not be null: a single null there fails the
 * decoding of the whole list.
 */
export const Transcript = Schema.Struct({
  id: Text,
  title: Text,
  organizer_email: Text,
  user: one({ user_id: Text }),
  privacy: Text,
  participants: Texts,
  fireflies_users: Texts,
  workspace_users: Texts,
  date: Amount,
  dateString: Text,
  duration: Amount,
  transcript_url: Text,
  calendar_id: Text,
  cal_id: Text,
  calendar_type: Text,
  meeting_link: Text,
  is_live: Flag,
  meeting_info: MeetingInfo,
  channels: many({
    id: Schema.Union(Text, Schema.Number),
    created_at: Text,
    updated_at: Text,
    created_by: Text,
    is_private: Flag,
    title: Text,
  }),
  meeting_attendees: many({
    displayName: Text,
    email: Text,
    phoneNumber: Text,
    name: Text,
    location: Text,
  }),
  meeting_attendance: many({ name: Schema.String, join_time: Schema.String, leave_time: Text }),
});

/**
 * `id` is requested so that each sentence can carry the id of its transcript. `index` may be null
 * here, but `sentencesOf` drops such sentences.
 */
export const TranscriptSentences = Schema.Struct({
  id: Text,
  sentences: many({
    index: Amount,
    speaker_id: Amount,
    speaker_name: Text,
    text: Text,
    raw_text: Text,
    start_time: Amount,
    end_time: Amount,
    ai_filters: one({
      text_cleanup: Text,
      task: Text,
      pricing: Text,
      metric: Text,
      question: Text,
      date_and_time: Text,
      sentiment: Text,
    }),
  }),
});

/**
 * The sentences are requested with their speaker fields alone, which is all that `speakersOf`
 * needs to fill gaps in `speakers`.
 */
export const TranscriptSpeakers = Schema.Struct({
  id: Text,
  speakers: many({ id: Amount, name: Text }),
  sentences: many({ speaker_id: Amount, speaker_name: Text }),
});

/**
 * `summary` as a whole may be null. The transcript still gives a row, with its status and empty
 * summary columns.
 */
export const TranscriptSummary = Schema.Struct({
  id: Text,
  meeting_info: MeetingInfo,
  summary: one({
    action_items: Text,
    keywords: Texts,
    outline: Text,
    overview: Text,
    shorthand_bullet: Text,
    notes: Text,
    gist: Text,
    bullet_gist: Text,
    short_summary: Text,
    short_overview: Text,
    meeting_type: Text,
    topics_discussed: Texts,
    transcript_chapters: Texts,
    extended_sections: many({ title: Schema.String, content: Schema.String }),
  }),
});

export const User = Schema.Struct({
  user_id: Text,
  email: Text,
  name: Text,
  num_transcripts: Amount,
  recent_transcript: Text,
  recent_meeting: Text,
  minutes_consumed: Amount,
  is_admin: Flag,
  integrations: Texts,
  is_calendar_in_sync: Flag,
  user_groups: many({ id: Text, name: Text, handle: Text }),
});
