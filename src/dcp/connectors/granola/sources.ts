/** Granola's sources and their columns. */
import type { DcpTabularSchema } from "../../contract/source-definition.ts";
import {
  type CellType,
  type Column,
  column,
  integer,
  json,
  text,
  timestampText,
} from "../frame/columns.ts";
import type { SourceTexts } from "../frame/source-definitions.ts";

export interface GranolaSource extends SourceTexts {
  /**
   * The flag is either true or absent, never false, which lets `schemaOf` copy it only where it is
   * set.
   */
  readonly columns: ReadonlyArray<Column & { readonly nullable?: true }>;
  /**
   * Names of columns that identify a row together; they must match names in `columns`.
   */
  readonly primaryKey: readonly string[];
}

/**
 * Takes the same arguments as `column`. `as const` keeps the type `true`, which `GranolaSource`
 * requires; a plain `true` here would widen to `boolean`.
 */
const nullable = (...definition: Parameters<typeof column>) => ({
  ...column(...definition),
  nullable: true as const,
});
/**
 * A note without a calendar event has no invitees to read, so the cell becomes an empty list. That
 * is why `calendar_invitees` need not be nullable, unlike the other calendar columns.
 */
const listOrEmpty: CellType = { type: "json", read: (value) => value ?? [] };

/**
 * The keys are the source keys of the inputs, and the listing code compares them with literal
 * names such as "folders" and "transcript_segments", so renaming one here means changing it there
 * too. The optional third argument of a column is the path of its value in the record; it is given
 * where the value is nested, as with `owner.name`. The `note_id` and `segment_index` columns are
 * the exception to reading Granola's own members: `segmentsOf` adds both before the row is read.
 */
export const granolaSources: Readonly<Record<string, GranolaSource>> = {
  notes: {
    label: "Notes",
    description: "One row per accessible Granola meeting note.",
    notes:
      "Snapshot of accessible notes with summaries, attendees, calendar metadata, and folder membership.",
    primaryKey: ["id"],
    columns: [
      column("id", text),
      nullable("title", text),
      nullable("owner_name", text, "owner.name"),
      column("owner_email", text, "owner.email"),
      column("created_at", timestampText),
      column("updated_at", timestampText),
      column("web_url", text),
      column("summary_text", text),
      nullable("summary_markdown", text),
      nullable("calendar_event_title", text, "calendar_event.event_title"),
      nullable("calendar_event_id", text, "calendar_event.calendar_event_id"),
      nullable("calendar_organiser_email", text, "calendar_event.organiser"),
      nullable("scheduled_start_time", timestampText, "calendar_event.scheduled_start_time"),
      nullable("scheduled_end_time", timestampText, "calendar_event.scheduled_end_time"),
      column("calendar_invitees", listOrEmpty, "calendar_event.invitees"),
      column("attendees", json),
      column("folder_membership", json),
    ],
  },
  transcript_segments: {
    label: "Transcript segments",
    description: "Ordered transcript segments for accessible meeting notes.",
    notes:
      "One row per transcript segment. Segment indexes can shift when Granola regenerates a transcript.",
    primaryKey: ["note_id", "segment_index"],
    columns: [
      column("note_id", text),
      column("segment_index", integer),
      column("speaker_source", text, "speaker.source"),
      nullable("speaker_diarization_label", text, "speaker.diarization_label"),
      nullable("speaker_name", text, "speaker.name"),
      column("text", text),
      column("start_time", timestampText),
      column("end_time", timestampText),
    ],
  },
  folders: {
    label: "Folders",
    description: "Accessible Granola folder hierarchy.",
    notes: "Snapshot of folders visible to the configured API key.",
    primaryKey: ["id"],
    columns: [column("id", text), column("name", text), nullable("parent_folder_id", text)],
  },
};

/**
 * Reduces a source to what the declared schema needs: names, types, nullability and the primary
 * key. How a cell is read stays out of it. The manifest and the results both use this function, so
 * they cannot drift apart.
 */
export function schemaOf({ columns, primaryKey }: GranolaSource): DcpTabularSchema {
  // The conditional spread leaves `nullable` out of the other fields altogether instead of writing
  // it as undefined.
  return {
    fields: columns.map(({ name, type, nullable }) => ({
      name,
      type,
      ...(nullable && { nullable }),
    })),
    primaryKey,
  };
}
