/** Fireflies' sources: their queries, their columns, and how an answer becomes records. */
import {
  type CellType,
  type Column,
  column,
  declaredSchema,
  flag,
  identifier,
  integer,
  json,
  numeric,
  text,
} from "../frame/columns.ts";
import type { SourceTexts } from "../frame/source-definitions.ts";
import { isoTimestamp } from "../frame/time.ts";
import { type ListQuery, transcriptsQuery, usersQuery } from "./graphql.ts";
import {
  Transcript,
  TranscriptSentences,
  TranscriptSpeakers,
  TranscriptSummary,
  User,
} from "./records.ts";

/**
 * With the default `any`, the compiler does not check inside `firefliesSourceProfiles` that
 * `query` and `recordsOf` handle the same item type. Keep each pair matched by hand.
 */
export interface FirefliesSource<Item = any> extends SourceTexts {
  readonly query: ListQuery<Item>;
  /** How many transcripts a page has. Absent for users, who all come in one answer. */
  readonly pageSize?: number;
  /** Returns the records in an item of the answer. Each record becomes a row. */
  readonly recordsOf: (item: Item) => readonly unknown[];
  /**
   * Paths are resolved in the records that `recordsOf` returns, not in the vendor's items. That is
   * why a column can read `transcript_id`, which the vendor never sends.
   */
  readonly columns: readonly Column[];
  /**
   * Names of columns, not of vendor fields. The schema declares them non-null, so `recordsOf` has
   * to drop records that lack one.
   */
  readonly primaryKey: readonly string[];
}

const epochMilliseconds: CellType = {
  type: "timestamp",
  // Unlike `timestampText`, this converts a number: 1700000000000 becomes the moment
  // 2023-11-14T22:13:20 UTC. Anything but a number gives null.
  read: (value) => (typeof value === "number" ? isoTimestamp(value) : null),
};
/**
 * Gives one row per transcript, or none if its id is null or empty, because the id is the primary
 * key.
 */
const itself = (transcript: { readonly id: string | null }) => (transcript.id ? [transcript] : []);
/**
 * `ofSummary("gist", text)` reads the path `summary.gist`. If `summary` is null, the cell is null
 * as well.
 */
const ofSummary = (name: string, cell: CellType) => column(name, cell, `summary.${name}`);

/**
 * `normalizeFirefliesInput` also singles out the text `users`, so that key can't be renamed here
 * alone. `sentencesOf` and `speakersOf` may stand below because function declarations are hoisted,
 * while the constants `itself` and `ofSummary` must stay above.
 */
export const firefliesSourceProfiles: Readonly<Record<string, FirefliesSource>> = {
  transcripts: {
    label: "Transcripts",
    description: "Meeting and transcript metadata accessible to the API key.",
    notes:
      "Bounded snapshot of Fireflies transcripts. Participant and attendee fields contain sensitive PII. Audio and video URLs are intentionally excluded.",
    query: transcriptsQuery("FirefliesTranscripts", Transcript),
    pageSize: 50,
    recordsOf: itself,
    primaryKey: ["id"],
    columns: [
      column("id", text),
      column("title", text),
      column("organizer_email", text),
      column("user_id", text, "user.user_id"),
      column("privacy", text),
      column("participants", json),
      column("fireflies_users", json),
      column("workspace_users", json),
      column("date", epochMilliseconds),
      column("date_string", text, "dateString"),
      column("duration_minutes", numeric, "duration"),
      column("transcript_url", text),
      column("calendar_id", text),
      column("cal_id", text),
      column("calendar_type", text),
      column("meeting_link", text),
      column("is_live", flag),
      column("fred_joined", flag, "meeting_info.fred_joined"),
      column("silent_meeting", flag, "meeting_info.silent_meeting"),
      column("summary_status", text, "meeting_info.summary_status"),
      column("channels", json),
      column("meeting_attendees", json),
      column("meeting_attendance", json),
    ],
  },
  sentences: {
    label: "Sentences",
    description: "Ordered transcript utterances with speaker labels and timing.",
    notes:
      "One row per transcript sentence. Join to transcripts on transcript_id and to speakers on transcript_id plus speaker_id.",
    query: transcriptsQuery("FirefliesSentences", TranscriptSentences),
    pageSize: 10,
    recordsOf: sentencesOf,
    primaryKey: ["transcript_id", "sentence_index"],
    columns: [
      column("transcript_id", text),
      column("sentence_index", integer, "index"),
      column("speaker_id", identifier),
      column("speaker_name", text),
      column("text", text),
      column("raw_text", text),
      column("start_time", numeric),
      column("end_time", numeric),
      ...[
        "task",
        "pricing",
        "metric",
        "question",
        "date_and_time",
        "text_cleanup",
        "sentiment",
      ].map((filter) => column(`ai_${filter}`, text, `ai_filters.${filter}`)),
    ],
  },
  speakers: {
    label: "Speakers",
    description: "Deduplicated speakers identified within each transcript.",
    notes:
      "Unions explicit Transcript.speakers rows with sentence speaker labels because some uploaded transcripts omit the explicit speakers list.",
    query: transcriptsQuery("FirefliesSpeakers", TranscriptSpeakers),
    pageSize: 25,
    recordsOf: speakersOf,
    primaryKey: ["transcript_id", "speaker_id"],
    columns: [
      column("transcript_id", text),
      column("speaker_id", identifier),
      column("name", text),
      column("source", text),
    ],
  },
  summaries: {
    label: "Summaries",
    description: "AI-generated meeting summaries and action items.",
    notes:
      "One row per transcript, including processing status. Summary fields remain null while Fireflies is processing or when a plan does not expose them.",
    query: transcriptsQuery("FirefliesSummaries", TranscriptSummary),
    pageSize: 50,
    recordsOf: itself,
    primaryKey: ["transcript_id"],
    columns: [
      column("transcript_id", text, "id"),
      column("summary_status", text, "meeting_info.summary_status"),
      ofSummary("action_items", text),
      ofSummary("keywords", json),
      ofSummary("outline", text),
      ofSummary("overview", text),
      ofSummary("shorthand_bullet", text),
      ofSummary("notes", text),
      ofSummary("gist", text),
      ofSummary("bullet_gist", text),
      ofSummary("short_summary", text),
      ofSummary("short_overview", text),
      ofSummary("meeting_type", text),
      ofSummary("topics_discussed", json),
      ofSummary("transcript_chapters", json),
      ofSummary("extended_sections", json),
    ],
  },
  users: {
    label: "Users",
    description: "Users visible to the API-key owner in the Fireflies workspace.",
    notes:
      "Workspace user snapshot. Fireflies exposes no pagination arguments for this query; the connector applies the row cap after the response.",
    query: usersQuery(User),
    // The id is the primary key, so a user without one gives no row.
    recordsOf: (user: typeof User.Type) => (user.user_id ? [user] : []),
    primaryKey: ["user_id"],
    columns: [
      column("user_id", text),
      column("email", text),
      column("name", text),
      column("num_transcripts", numeric),
      column("recent_transcript", text),
      column("recent_meeting", text),
      column("minutes_consumed", numeric),
      column("is_admin", flag),
      column("integrations", json),
      column("is_calendar_in_sync", flag),
      column("user_groups", json),
    ],
  },
};

/**
 * Only the speakers have a column named `source`, and `speakersOf` sets it on every record, so it
 * is declared non-null. For the other sources the name matches nothing and has no effect.
 */
export function schemaOf({ columns, primaryKey }: FirefliesSource) {
  return declaredSchema(columns, primaryKey, ["source"]);
}

function sentencesOf({ id, sentences }: typeof TranscriptSentences.Type) {
  if (!id || !sentences) return [];
  // `index` is part of the primary key and is read as an integer, so sentences without a whole
  // number are dropped. Of the indexes 0, null and 1.5, only the first survives.
  return sentences
    .filter(({ index }) => Number.isInteger(index))
    .map((sentence) => ({ ...sentence, transcript_id: id }));
}

/** Also finds speakers in the sentences, since uploaded transcripts often lack a list of them. */
function speakersOf({ id, speakers, sentences }: typeof TranscriptSpeakers.Type) {
  // Without a transcript id the rows would lack half of their primary key.
  if (!id) return [];
  // Keyed by speaker id, which makes each id unique within the transcript. A map keeps insertion
  // order, so listed speakers come first, followed by the others in the order in which they first
  // speak.
  const found = new Map<number, { name: string | null; source: string }>();
  for (const speaker of speakers ?? []) {
    // Compares with null because 0 is a valid id that a truth test would lose. If the list repeats
    // an id, the later entry replaces the name.
    if (speaker.id !== null) found.set(speaker.id, { name: speaker.name, source: "speakers" });
  }
  // Has to run after the loop above, so that a name from the explicit list wins over a sentence
  // label.
  for (const { speaker_id, speaker_name } of sentences ?? []) {
    if (speaker_id === null) continue;
    const known = found.get(speaker_id);
    // A listed speaker without a name takes the first non-empty label and keeps its `source`. With
    // speaker 0 listed unnamed and sentences by 0 as "Host" and 1 as "Guest", the result is 0,
    // "Host", `speakers` and 1, "Guest", `sentences_fallback`.
    if (!known) found.set(speaker_id, { name: speaker_name, source: "sentences_fallback" });
    else if (!known.name && speaker_name) known.name = speaker_name;
  }
  // The id is still a number here. The `identifier` cell type turns it into text, as it does for
  // sentences, so the two tables can be joined on it.
  return Array.from(found, ([speaker_id, speaker]) => ({
    transcript_id: id,
    speaker_id,
    ...speaker,
  }));
}
