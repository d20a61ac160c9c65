/**
 * Reads Granola's notes and folders. The list of notes has only summaries, so each note is then
 * fetched separately.
 */
import { Array as Arrays, Effect, type Schema } from "effect";
import { type Column, readRow } from "../frame/columns.ts";
import {
  type Query,
  type VendorFetch,
  decodeAnswer,
  pathSegment,
  withQuery,
} from "../frame/requests.ts";
import type { RowCollector } from "../frame/row-collector.ts";
import { GranolaError, type GranolaInput } from "./input.ts";
import { FoldersPage, Note, NotesPage, type Paging } from "./records.ts";

const API = "https://public-api.granola.ai";
/**
 * Upper limit for a page; a smaller size is requested when the table has less room left.
 */
const PAGE_SIZE = 30;
/**
 * Ends a walk whose cursors go round in a circle, which the comparison with the previous cursor
 * cannot detect.
 */
const MAX_PAGES = 2_000;
/**
 * Bounds both the parallel requests and the waste: at most four notes are fetched beyond the one
 * that fills the table.
 */
const NOTES_AT_ONCE = 5;

interface Run {
  readonly input: GranolaInput;
  readonly fetchJson: VendorFetch;
  readonly columns: readonly Column[];
  readonly table: RowCollector;
  /**
   * One mutable object for the whole run: the functions below update it in place, and
   * `fetchGranolaRows` returns it at the end.
   */
  readonly diagnostics: {
    pagesFetched: number;
    detailRequests: number;
    notesExamined: number;
    truncated: boolean;
  };
}

export const fetchGranolaRows = Effect.fnUntraced(function* (request: Omit<Run, "diagnostics">) {
  const diagnostics = { pagesFetched: 0, detailRequests: 0, notesExamined: 0, truncated: false };
  const run = { ...request, diagnostics };
  // Folders are tested first. A note id skips the list completely, which is why such a run reports
  // zero pages and one detail request.
  if (run.input.sourceKey === "folders") yield* walkPages(run, "folders", readFoldersPage);
  else if (run.input.noteId) yield* readNotes(run, [run.input.noteId]);
  else yield* walkPages(run, "notes", readNotesPage);
  return diagnostics;
});

/**
 * Follows the cursor until the table is full, the last page is reached or the page limit applies.
 * `readPage` adds the rows itself and returns the page only for its paging fields.
 */
const walkPages = Effect.fnUntraced(function* (
  run: Run,
  endpoint: string,
  readPage: (run: Run, cursor: string) => Effect.Effect<typeof Paging.Type, unknown>,
) {
  const { table, diagnostics } = run;
  let cursor = "";
  while (!table.full && diagnostics.pagesFetched < MAX_PAGES) {
    const page = yield* readPage(run, cursor);
    diagnostics.pagesFetched++;
    // The table filled up while further pages exist, so rows are missing. Rows left over within
    // the page itself are noticed by `addRows` and `readNotes`.
    if (table.full && page.hasMore) diagnostics.truncated = true;
    if (table.full || !page.hasMore) break;
    // Without a new cursor the next request would fetch the same page again, so the run fails
    // instead of duplicating rows.
    if (!page.cursor || page.cursor === cursor) {
      return yield* new GranolaError({
        message: `Granola ${endpoint} pagination returned hasMore=true without a new cursor.`,
      });
    }
    cursor = page.cursor;
  }
  if (diagnostics.pagesFetched === MAX_PAGES) diagnostics.truncated = true;
});

function readFoldersPage(run: Run, cursor: string) {
  // Asks for no more than fits: a limit of 45 gives pages of 30 and 15.
  const query = { page_size: Math.min(PAGE_SIZE, run.table.room), cursor };
  return Effect.tap(fetchGranolaJson(run, "/v1/folders", query, FoldersPage), ({ folders }) =>
    addRows(run, folders),
  );
}

function readNotesPage(run: Run, cursor: string) {
  const { input, table } = run;
  const query = {
    // The number of rows in a transcript is unknown, so transcripts always use full pages.
    page_size: input.sourceKey === "notes" ? Math.min(PAGE_SIZE, table.room) : PAGE_SIZE,
    folder_id: input.folderId,
    created_after: input.createdAfter,
    created_before: input.createdBefore,
    updated_after: input.updatedAfter,
    cursor,
  };
  // Only the ids are taken from the list; the columns are filled from the separately fetched
  // notes.
  return Effect.tap(fetchGranolaJson(run, "/v1/notes", query, NotesPage), ({ notes }) =>
    readNotes(
      run,
      notes.map(({ id }) => id),
    ),
  );
}

const readNotes = Effect.fnUntraced(function* (run: Run, ids: readonly string[]) {
  const { input, table, diagnostics } = run;
  const withTranscript = input.sourceKey === "transcript_segments";
  const fetchNote = (id: string) =>
    Effect.flatMap(pathSegment(id, GranolaError), (segment) =>
      fetchGranolaJson(
        run,
        `/v1/notes/${segment}`,
        withTranscript ? { include: "transcript" } : {},
        Note,
      ),
    );
  let remaining = ids.length;
  for (const batch of Arrays.chunksOf(ids, NOTES_AT_ONCE)) {
    // `unbounded` applies within one batch, so at most five requests are open at once. The results
    // keep the order of the ids, and so do the rows.
    const notes = yield* Effect.forEach(batch, fetchNote, { concurrency: "unbounded" });
    // Counted for the whole batch before any note is used. If the first of five notes fills the
    // table, this adds 5 while `notesExamined` grows by 1.
    diagnostics.detailRequests += notes.length;
    for (const note of notes) {
      diagnostics.notesExamined++;
      remaining--;
      addRows(run, withTranscript ? segmentsOf(note) : [note]);
      if (table.full) {
        // `||=` keeps a true value that `addRows` may have set when a single transcript exceeded
        // the room.
        diagnostics.truncated ||= remaining > 0;
        return;
      }
    }
  }
});

/**
 * A note without a transcript yields no rows. Indexes start at 0 for each note, so they identify a
 * segment only together with `note_id`.
 */
function segmentsOf({ id, transcript }: Note) {
  return (transcript ?? []).map((segment, index) => ({
    ...segment,
    note_id: id,
    segment_index: index,
  }));
}

function addRows({ columns, table, diagnostics }: Run, records: readonly unknown[]): void {
  // Must run before the rows are added, because adding them reduces the room.
  diagnostics.truncated ||= records.length > table.room;
  for (const record of records) table.add(readRow(columns, record));
}

function fetchGranolaJson<Answer>(
  { fetchJson }: Run,
  path: string,
  query: Query,
  shape: Schema.Schema<Answer>,
) {
  // Names the path but not the query, so filter values stay out of the message.
  const message = `Granola API response from ${path} did not match the expected shape.`;
  return Effect.flatMap(
    fetchJson(withQuery(API + path, query)),
    decodeAnswer(shape, GranolaError, message),
  );
}
