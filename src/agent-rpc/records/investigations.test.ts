/*
 * Decodes sample records and checks either the result or the text of the first problem. Valid
 * samples are built up from smaller ones, such as a filter inside a request inside a plan, and the
 * failing cases spread a sample and replace one part of it. A change to an inner sample therefore
 * reaches several cases. No test modifies a sample, so the order in which the tests run does not
 * matter.
 */
import { Schema } from "effect";
import { describe, expect, it } from "vitest";
import { problemsOf } from "../testing/problems.ts";
import { InvestigationContext, InvestigationEvidenceRequest } from "./investigation-evidence.ts";
import { InvestigationFollowUp } from "./investigation-progress.ts";
import {
  InvestigationDecisionBrief,
  InvestigationMetricFilter,
  InvestigationPlan,
  InvestigationRequestedAnalysis,
  InvestigationStoredResultRequest,
} from "./investigation-requests.ts";

const filter = { field: "plan", value: null };
/**
 * The start is a day that does not exist, which `DateText` accepts. The valid plan cases rely on
 * this and would fail if measurement requests used `CanonicalDateString`.
 */
const request = {
  metricId: "m1",
  start: "2026-02-31",
  end: "2026-03-02",
  filters: [filter],
  groupBy: null,
};
/**
 * The fields are written in the order of the schema, because the first test compares this object
 * as JSON text.
 */
const plan = {
  observable: "revenue",
  measurements: [{ metricVersionId: "v1", request }],
  comparisons: [],
};

describe("investigation records", () => {
  it("trims texts, keeps the order of fields, and accepts a date that does not exist", () => {
    // The input has its fields in the reverse order and spaces around the text, so the result can
    // match only if decoding restores the order and trims.
    const decoded = Schema.decodeUnknownSync(InvestigationPlan)({
      comparisons: [],
      measurements: plan.measurements,
      observable: " revenue ",
    });
    // Comparing JSON text makes the order of the fields count, which `toEqual` would ignore.
    expect(JSON.stringify(Schema.encodeSync(InvestigationPlan)(decoded))).toBe(
      JSON.stringify(plan),
    );
  });

  // `lagDays` and `minPairs` are at the edge of what is allowed, 0 and 4. The month fields are
  // left out to show that they are optional.
  const analysis = {
    originalQuestion: "q",
    nextTest: "t",
    requiredMetrics: [{ name: "m", metricId: null, filters: null }],
    operation: null,
    operandDays: null,
    lagDays: 0,
    minPairs: 4,
    broadMetrics: [],
  };
  // This is the shortest valid window, so setting its end to its start is enough to make it
  // invalid.
  const window = { start: "2026-02-01", end: "2026-02-02", role: "selected" };
  const calendar = { analysisAsOf: "now", windows: [window] };
  // There is no comparison here, which is valid only in a stored request.
  const movement = {
    kind: "movement",
    metricId: "m",
    filters: [],
    selectedStart: "2026-02-01",
    windowDays: 7,
  };
  const stored = { question: "q", coverage: "answered", remainingQuestion: null, result: movement };
  // The parameters are plain strings, since the schema and not the compiler is to judge the
  // values.
  const rule = (outcome: string, favors: string) => ({ outcome, favors, note: "n" });
  // Two options and two rules are the fewest allowed, and the rules favor different options. Each
  // failing case below therefore breaks just one of the conditions.
  const brief = {
    choice: "Raise the price or keep it",
    owner: "Head of sales",
    options: [
      { id: "a", label: "Raise" },
      { id: "b", label: "Keep" },
    ],
    stakeMetricId: "m",
    materiality: { unit: "percent", value: 0.5 },
    grounding: { kind: "pulse", ref: "p", quote: "q" },
    rule: [rule("mixed", "a"), rule("diffuse", "b")],
  };
  // The text is repeated here and not imported, so a change to the message in the schema must be
  // made here too.
  const BRIEF_RULE =
    "Options need distinct ids, each outcome may appear once, every rule must favor a listed option, and at least two outcomes must favor different options.";
  const next = { trigger: "scheduled", test: "t", reviewAt: "2026-03-01", requestedResult: stored };
  // `nextTest` has 301 characters, one more than the test of a next step may have, and must still
  // be accepted.
  const followUp = {
    measurementIds: ["m"],
    questions: [{ question: "q", nextTest: "t".repeat(301) }],
    nextStep: next,
  };
  const NEXT_STEP_RULE =
    "Automatic next tests require requestedResult. Scheduled tests require reviewAt, and other triggers require reviewAt=null. Review and conclude cannot carry requestedResult.";

  // The last entry of each case is the expected problem; undefined means that the input is valid.
  it.each([
    ["a plan", InvestigationPlan, plan, undefined],
    [
      "a plan with an unknown field in a filter",
      InvestigationPlan,
      {
        ...plan,
        measurements: [
          { metricVersionId: "v1", request: { ...request, filters: [{ ...filter, more: 1 }] } },
        ],
      },
      'measurements.0.request.filters.0.more: is unexpected, expected: "field" | "value"',
    ],
    ["an analysis", InvestigationRequestedAnalysis, { ...analysis, calendar }, undefined],
    [
      "an analysis with a window of no length",
      InvestigationRequestedAnalysis,
      { ...analysis, calendar: { ...calendar, windows: [{ ...window, end: window.start }] } },
      "calendar.windows.0: A requested calendar window must end after its start.",
    ],
    [
      "an analysis with a lag of no months",
      InvestigationRequestedAnalysis,
      { ...analysis, lagMonths: 0 },
      "lagMonths: Expected a positive number, actual 0",
    ],
    ["a stored movement without comparison", InvestigationStoredResultRequest, stored, undefined],
    ["a brief", InvestigationDecisionBrief, brief, undefined],
    [
      "a brief whose rules favour one option",
      InvestigationDecisionBrief,
      { ...brief, rule: [rule("mixed", "a"), rule("diffuse", "a")] },
      `: ${BRIEF_RULE}`,
    ],
    [
      "a brief whose rule favours no listed option",
      InvestigationDecisionBrief,
      { ...brief, rule: [...brief.rule, rule("unattributed", "c")] },
      `: ${BRIEF_RULE}`,
    ],
    [
      "a brief that names an outcome twice",
      InvestigationDecisionBrief,
      { ...brief, rule: [...brief.rule, rule("mixed", "b")] },
      `: ${BRIEF_RULE}`,
    ],
    ["a follow-up", InvestigationFollowUp, followUp, undefined],
    [
      "a follow-up that goes on without a requested result",
      InvestigationFollowUp,
      {
        ...followUp,
        nextStep: { trigger: "continue", test: "t", reviewAt: null, requestedResult: null },
      },
      `nextStep: ${NEXT_STEP_RULE}`,
    ],
    [
      "a follow-up that concludes with a requested result",
      InvestigationFollowUp,
      { ...followUp, nextStep: { ...next, trigger: "conclude", reviewAt: null } },
      `nextStep: ${NEXT_STEP_RULE}`,
    ],
  ] as const)(
    "finds the first problem, if there is one, in %s",
    (_, schema: Schema.Schema.AnyNoContext, input, problem) => {
      // A valid input gives an empty list, whose first item is undefined. Problems start with the
      // path of the field, which is empty for the record itself; this is why the messages for a
      // brief begin with a colon.
      expect(problemsOf(schema, input)[0]).toBe(problem);
    },
  );

  // This next step is scheduled without a date and its test has 301 characters.
  // `InvestigationFollowUp` would refuse both, but the context has to accept them.
  it("accepts an agent's context with few fields and an unchecked next step", () => {
    const id = "6f9619ff-8b86-4d11-b42d-00c04fc964ff";
    const context = {
      investigationId: id,
      sequence: 1,
      question: "q",
      analyticalDatabaseId: id,
      analysisAsOf: "",
      evidence: {
        observations: [],
        calculations: [],
        questions: [],
        limitations: [],
        nextStep: { trigger: "scheduled", test: "t".repeat(301), reviewAt: null },
      },
    };
    expect(problemsOf(InvestigationContext, context)).toEqual([]);
    // Sequence numbers start at 1, so 0 is the nearest value that must fail.
    expect(problemsOf(InvestigationContext, { ...context, sequence: 0 })).toEqual([
      "sequence: Expected a positive number, actual 0",
    ]);
  });

  it("treats two NaN values of a metric filter as equal, but 0 and -0 as different", () => {
    const equal = Schema.equivalence(InvestigationMetricFilter);
    const same = (one: number, other: number) =>
      equal({ field: "f", value: one }, { field: "f", value: other });
    // The pair of ones confirms that ordinary equal numbers still match.
    expect([same(NaN, NaN), same(0, -0), same(1, 1)]).toEqual([true, false, true]);
  });
});

it("a correlation needs no date column", () => {
  // The date column is passed as null and not left out, and the request must decode without
  // problems.
  const columns = { dateColumn: null, leftColumn: "a", rightColumn: "b" };
  const request = { operation: "correlation", queryId: "q", ...columns };
  expect(problemsOf(InvestigationEvidenceRequest, request)).toEqual([]);
});
