/** For each connector, an input that all its sources accept, and answers with one record each. */
import type { SeenRequest } from "./canned-host.ts";

const TIME = "2026-07-01T10:00:00Z";
const nulls = (names: string) => Object.fromEntries(names.split(" ").map((name) => [name, null]));

export const firefliesTranscript = {
  ...nulls(
    "title organizer_email user privacy participants fireflies_users workspace_users date dateString duration transcript_url calendar_id cal_id calendar_type meeting_link is_live meeting_info channels meeting_attendees meeting_attendance summary speakers",
  ),
  id: "t1",
  sentences: [
    {
      ...nulls("text raw_text start_time end_time ai_filters"),
      index: 0,
      speaker_id: 0,
      speaker_name: "Ada",
    },
  ],
};
const firefliesUser = {
  ...nulls(
    "email name num_transcripts recent_transcript recent_meeting minutes_consumed is_admin integrations is_calendar_in_sync user_groups",
  ),
  user_id: "u1",
};

export const granolaNote = (number: number) => ({
  ...nulls("title calendar_event summary_markdown"),
  id: `not_${String(number).padStart(14, "0")}`,
  object: "note",
  owner: { name: null, email: "ada@example.com" },
  created_at: TIME,
  updated_at: TIME,
  web_url: "https://example.com",
  attendees: [],
  folder_membership: [],
  summary_text: "Agreed.",
  transcript: [
    { speaker: { source: "microphone" }, text: "Hello", start_time: TIME, end_time: TIME },
  ],
});
const granolaFolder = {
  id: "fol_4y6LduVdwSKC27",
  object: "folder",
  name: "Sales",
  parent_folder_id: null,
};

export const hubspotRecord = {
  id: "1",
  properties: {},
  type: "PERSON",
  label: "Sales",
  displayOrder: 0,
  metadata: {},
  createdAt: TIME,
  updatedAt: TIME,
  archived: false,
};

/** Returns one row with the requested dimensions and metrics. */
export function analyticsReport({ json }: SeenRequest) {
  return {
    dimensionHeaders: json.dimensions,
    metricHeaders: json.metrics.map((metric: object) => ({ ...metric, type: "TYPE_INTEGER" })),
    rows: [
      {
        dimensionValues: json.dimensions.map(() => ({ value: "20241231" })),
        metricValues: json.metrics.map(() => ({ value: "7" })),
      },
    ],
    rowCount: 1,
  };
}

const kalshiItems = [{ ticker: "A", end_period_ts: 1_700_000_000 }];
const stripeChildren = { data: [{ id: "child" }] };

export const SAMPLES: Readonly<
  Record<string, { readonly input?: object; readonly answer: (request: SeenRequest) => unknown }>
> = {
  amplitude: { input: { queryType: "funnel", parameters: {} }, answer: () => [{ users: 3 }] },
  confluence: { answer: () => ({ results: [{ id: "1" }] }) },
  fireflies: {
    answer: () => ({ data: { transcripts: [firefliesTranscript], users: [firefliesUser] } }),
  },
  "google-analytics": {
    input: {
      propertyId: "1234",
      dimensions: ["date"],
      metrics: ["sessions"],
      startDate: "7daysAgo",
      endDate: "today",
      reportId: "ga-overview-daily",
      packRevision: 1,
    },
    answer: analyticsReport,
  },
  "google-sheets": {
    input: { spreadsheetId: "1AbC" },
    answer: () => ({
      sheets: [{ properties: { sheetId: 0, title: "Sheet1" } }],
      values: [["Name"], ["Ada"]],
    }),
  },
  granola: {
    answer: () => ({
      ...granolaNote(1),
      notes: [granolaNote(1)],
      folders: [granolaFolder],
      hasMore: false,
      cursor: null,
    }),
  },
  hubspot: { answer: () => ({ results: [{ ...hubspotRecord, stages: [hubspotRecord] }] }) },
  kalshi: {
    input: { seriesTicker: "S", marketTicker: "M" },
    answer: () => ({
      markets: kalshiItems,
      events: kalshiItems,
      series: kalshiItems,
      trades: kalshiItems,
      candlesticks: kalshiItems,
    }),
  },
  notion: {
    input: { databaseId: "db" },
    answer: () => ({
      id: "db",
      properties: { Done: { id: "a", type: "checkbox" } },
      results: [{ id: "p", properties: { Done: { type: "checkbox", checkbox: true } } }],
      has_more: false,
      next_cursor: null,
    }),
  },
  sentry: { answer: () => ({ data: [{ id: "e1" }] }) },
  stripe: {
    answer: () => ({
      data: [{ id: "parent", items: stripeChildren, lines: stripeChildren }],
      has_more: false,
    }),
  },
  "zoho-desk": { answer: () => ({ data: [{ id: "1" }] }) },
};
