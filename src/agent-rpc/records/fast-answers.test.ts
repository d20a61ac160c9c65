/*
 * Tests three rules of the fast-answer schemas: the key order of a written context, the first
 * problem reported for a changed context, and the two accepted forms of a dataset query.
 * `reporting`, `window` and `context` form a minimal valid context, and `part` wraps one as a chat
 * part. Each case spreads its change over these shared objects, so making one of them invalid
 * would break the "none" case as well.
 */
import { Schema } from "effect";
import { expect, it } from "vitest";
import { problemsOf } from "../testing/problems.ts";
import { FastAnswerContextPart, FastAnswerDatasetQuery } from "./fast-answers.ts";

const reporting = {
  today: "2026-03-02",
  timeZone: "Europe/Zurich",
  cutoffExclusive: "2026-03-02",
  partial: false,
  coverage: "NotVerified",
};
const window = { name: "w", label: "W", startDate: "2026-03-01", endDate: "2026-03-01" };
const context = { version: 1, originalQuestion: "How much?", history: [], reporting, window };
const part = (data: object) => ({ type: "data-fast-answer-context", data });

it("writes the fields of a context part in the declared order, without unknown fields", () => {
  // The keys arrive reversed, with `newer` first. Only the top level of `data` is shuffled, so
  // nested objects don't test the order.
  const shuffled = Object.fromEntries(Object.entries({ ...context, newer: 1 }).toReversed());
  const decoded = Schema.decodeUnknownSync(FastAnswerContextPart)(part(shuffled));
  const written = Schema.encodeSync(FastAnswerContextPart)(decoded);
  expect(JSON.stringify(written)).toBe(JSON.stringify(part(context)));
});

const option = { id: "o", label: "", description: "" };
const answered = (options: readonly object[]) => ({
  question: { id: "q", role: "Basis", question: "", options },
  selectedId: "o",
  answer: "",
});
// Each row replaces some fields of `context`. The same option twice passes because only the number
// of options counts; four history entries and 1,001 characters are each one over the limit.
it.each([
  [{ history: [answered([option, option])] }, /^none$/],
  [{ history: [answered([option])] }, /^data.history.0.question.options: /],
  [{ history: Array(4).fill(answered([option, option])) }, /^data.history: /],
  [{ originalQuestion: "q".repeat(1_001) }, /^data.originalQuestion: /],
  [{ reporting: undefined }, /^data.reporting/],
  [{ reporting: { ...reporting, timeZone: "Mars/Base" } }, /: Expected a valid IANA timezone$/],
  [
    { window: { ...window, endDate: "2026-02-28" } },
    /^data.window: A fast-answer window cannot end before it starts.$/,
  ],
])("in a context with %j, finds this problem: %s", (change, problem) => {
  // An empty list of problems gives "none", which the first row expects.
  const [found = "none"] = problemsOf(FastAnswerContextPart, part({ ...context, ...change }));
  expect(found).toMatch(problem);
});

it('a dataset query has either a context or the mode "Dataset"', () => {
  const datasetId = "6f9619ff-8b86-4d11-b42d-00c04fc964ff";
  const query = {
    dimensionFieldIds: [],
    measureFieldIds: [],
    pivotFieldIds: [],
    filters: [],
    sorts: [],
    rowLimit: 1,
  };
  const queryContext = {
    shape: "SingleNumber",
    originalRowLimit: 1,
    window,
    measureFieldId: "m",
    documentationSnapshotId: "d",
  };
  const withContext = { datasetId, context: queryContext, query };
  expect(problemsOf(FastAnswerDatasetQuery, withContext)).toEqual([]);
  expect(problemsOf(FastAnswerDatasetQuery, { mode: "Dataset", datasetId })).toEqual([]);
  // Both forms must refuse this: the first allows no `mode`, the second only "Dataset".
  expect(problemsOf(FastAnswerDatasetQuery, { mode: "Other", ...withContext })).not.toEqual([]);
});
