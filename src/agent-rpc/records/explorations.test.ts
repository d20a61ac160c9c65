/*
 * Decodes plain objects with the exploration schemas and checks which are accepted, which problem
 * is reported for the others, and what decoding adds. Most cases are a small change that is spread
 * over a valid base object, so a failure points to that change. Problems are compared as text made
 * of a path, a colon and a message; the path is empty if the check concerns the whole value. The
 * remaining tests call the helpers for capabilities and filtered aggregates on decoded values,
 * since these need branded ids. The base objects are shared between cases and are copied, not
 * modified.
 */
import { Schema } from "effect";
import { describe, expect, it } from "vitest";
import { problemsOf } from "../testing/problems.ts";
import { ExplorationDocument } from "./exploration-document.ts";
import { ExplorationExecutionPlan } from "./exploration-execution.ts";
import {
  buildExplorationCapabilities,
  ExplorationFieldId,
  ExplorationQuery,
  FilteredAggregate,
  filteredAggregateFieldIds,
  remapFilteredAggregateFieldIds,
} from "./exploration-model.ts";
import { ExplorationSource } from "./exploration-source.ts";

/**
 * Also the initial query of the document below, so its field ids must exist there with the right
 * roles. The row limit is the highest that is accepted, so each valid case also tests that bound.
 */
const query = {
  dimensionFieldIds: ["day"],
  measureFieldIds: ["revenue"],
  pivotFieldIds: [],
  filters: [],
  sorts: [{ id: "s1", fieldId: "revenue", direction: "Descending" }],
  rowLimit: 100_000,
};

describe("ExplorationQuery", () => {
  const sort = (id: string, fieldId: string) => ({ id, fieldId, direction: "Ascending" });
  // The field is the same for each filter, so the first case below shows that two filters on one
  // field are accepted if their ids differ.
  const isNull = (id: string) => ({
    _tag: "NullPredicate",
    id,
    fieldId: "day",
    operator: "IsNull",
  });
  // A string has to occur in the problem, while a pattern can fix its start or its whole. The row
  // limit case checks the path alone, because the rest of that message comes from the library. The
  // sorts have different ids, so it is the repeated field that is refused.
  it.each([
    [{ filters: [isNull("f1"), isNull("f2")] }, /^none$/],
    [{ rowLimit: 100_001 }, /^rowLimit: /],
    [{ pivotFieldIds: ["day", "day"] }, "pivotFieldIds: exploration field ids must be unique"],
    [
      { sorts: [sort("s1", "day"), sort("s2", "day")] },
      "sorts: exploration sort ids and field ids must be unique",
    ],
    [{ filters: [isNull("f"), isNull("f")] }, "filters: exploration filter ids must be unique"],
    [
      {
        timeGrainSelections: [
          { fieldId: "day", grain: "Day" },
          { fieldId: "day", grain: "Hour" },
        ],
      },
      "timeGrainSelections: exploration time grain field ids must be unique",
    ],
  ])("in a query with %j, finds this problem: %s", (change, problem) => {
    // An accepted query has no problems, and the default turns that into a text that the same
    // assertion can match.
    const [found = "none"] = problemsOf(ExplorationQuery, { ...query, ...change });
    expect(found).toMatch(problem);
  });
});

describe("ExplorationSource", () => {
  const ids = { organizationId: "o", nodeId: "n", nodeVersionId: "v" };
  const sourceRevision = { _tag: "NodeVersion", nodeVersionId: "v" };
  const metric = { _tag: "Metric", metricId: "m", metricVersionId: "mv", sourceRevision };
  const warehouseQuery = {
    _tag: "WarehouseQuery",
    queryNodeId: "q",
    queryNodeVersionId: "qv",
    analyticalDatabaseConfigId: "db",
    dialect: "trino",
    catalogSnapshotIds: ["c"],
    sourceRevision,
  };
  // A partial result satisfies the rule about materialized fields, which applies to complete
  // results only. The warehouse query below can therefore be decoded without listing them.
  const result = { _tag: "Partial", nodeRunId: "r", loadedRowCount: 1 };
  // Has no `materializedFieldIds`. Together with a warehouse query this breaks the boundary rule;
  // with a metric or without a model it is valid.
  const complete = { _tag: "Complete", nodeRunId: "r", rowCount: 1, byteSize: 1 };
  const unavailable = { _tag: "Unavailable" };
  const visualization = (more: object = {}) => ({
    _tag: "Visualization",
    visualizationId: "z",
    ...more,
  });

  // The visualization id decides the outcome. With the run `r`, `execution:r` yields a reference
  // to the metric or the warehouse query, but `execution:r2` does not match the run and is kept as
  // an ordinary visualization id.
  it.each([
    [
      "the run of a metric",
      { semanticModel: metric, result, visualizationId: "execution:r" },
      {
        _tag: "Metric",
        metricId: "m",
        metricVersionId: "mv",
        previewNodeId: "n",
        previewNodeVersionId: "v",
        previewNodeRunId: "r",
      },
    ],
    [
      "the run of a warehouse query",
      { semanticModel: warehouseQuery, result, visualizationId: "execution:r" },
      { _tag: "WarehouseQuery", nodeVersionId: "v", nodeRunId: "r" },
    ],
    [
      "a visualization id that names another run",
      { semanticModel: metric, result, visualizationId: "execution:r2" },
      { _tag: "Visualization", visualizationId: "execution:r2", nodeRunId: "r" },
    ],
    ["a source without a result", { result: unavailable, visualizationId: "z" }, visualization()],
  ])("adds the missing reference to an older source: %s", (_, stored, sourceReference) => {
    const source = Schema.decodeUnknownSync(ExplorationSource)({ ...ids, ...stored });
    // The stored fields must come through unchanged, including the visualization id from which the
    // reference was derived.
    expect(source).toEqual({ ...ids, ...stored, sourceReference });
    const written = Schema.encodeSync(ExplorationSource)(source);
    // `toEqual` ignores the order of keys, so the order is checked separately. The added reference
    // is expected in its place in the schema, before `visualizationId`, and not at the end.
    expect(Object.keys(written).slice(-3)).toEqual([
      "result",
      "sourceReference",
      "visualizationId",
    ]);
  });

  // Starts with a colon because the check covers the source as a whole, so no path comes before
  // it.
  const REFERENCE =
    ": the canonical exploration source reference must match its semantic and execution evidence";
  const BOUNDARY =
    ": a complete warehouse-query source must declare its materialized-field boundary";
  // `undefined` stands for an accepted source. A source without a result must not name a run,
  // which is why the third case is refused. The dataset case fails because the schema does not set
  // `allowDataset`. The last case has no visualization id, so no reference can be derived and the
  // field is reported as missing.
  it.each([
    [{ result: complete, sourceReference: visualization(), visualizationId: "z" }, undefined],
    [{ result: complete, sourceReference: visualization(), visualizationId: "y" }, REFERENCE],
    [{ result: unavailable, sourceReference: visualization({ nodeRunId: "r" }) }, REFERENCE],
    [
      { result, sourceReference: { _tag: "Dataset", datasetId: "d", datasetRevisionId: "dr" } },
      REFERENCE,
    ],
    [
      { result: complete, sourceReference: visualization(), semanticModel: warehouseQuery },
      BOUNDARY,
    ],
    [{ result: complete, sourceReference: visualization(), semanticModel: metric }, undefined],
    [{ result }, "sourceReference: is missing"],
  ])("in a source with %j, finds this problem: %s", (source, problem) => {
    // Looks at the first problem only; for an accepted source the list is empty and the index
    // gives `undefined`.
    expect(problemsOf(ExplorationSource, { ...ids, ...source })[0]).toBe(problem);
  });
});

describe("ExplorationDocument", () => {
  const day = {
    _tag: "Dimension",
    id: "day",
    name: "day",
    label: "Day",
    valueType: "Date",
    nullable: false,
    timeGrains: ["Day"],
    joinPathIds: [],
  };
  // The grains copied from `day` must be cleared, because a text dimension may not have any; a
  // case below shows that even an empty list is refused.
  const country = { ...day, id: "country", valueType: "String", timeGrains: undefined };
  const measure = (id: string, aggregation: object) => ({
    _tag: "Measure",
    id,
    name: id,
    label: id,
    valueType: "Number",
    aggregation,
  });
  // Sums `country` because the field of an aggregate has to be a dimension of the same document.
  const revenue = measure("revenue", { _tag: "Aggregate", operation: "Sum", fieldId: "country" });
  // Has no reference, so decoding adds one to the visualization `z`. The document tests thus also
  // pass through that step.
  const source = {
    organizationId: "o",
    nodeId: "n",
    nodeVersionId: "v",
    result: { _tag: "Unavailable" },
    visualizationId: "z",
  };
  const document = {
    version: 1,
    id: "e",
    source,
    fields: [day, country, revenue],
    joinPaths: [],
    initialQuery: query,
    drillTargets: [],
    capabilities: [{ _tag: "Execute", strategies: ["DuckDb"] }],
  };
  // Keeps the three base fields, since the initial query uses `day` and `revenue` and the ratios
  // below need `revenue` as their denominator.
  const withMeasure = (aggregation: object) => ({
    fields: [day, country, revenue, measure("other", aggregation)],
  });
  // The condition stays on the dimension `day`, so the operand alone decides: `country` is
  // accepted and the measure `revenue` is refused.
  const filtered = (fieldId: string) => ({
    _tag: "FilteredAggregate",
    operation: "Sum",
    operand: { _tag: "Field", fieldId },
    filter: { _tag: "NullPredicate", fieldId: "day", operator: "IsNull" },
  });
  // `withMeasure` gives the new measure the id `other`, so `ratioTo("other")` is a ratio that
  // refers to itself.
  const ratioTo = (numeratorMeasureId: string) => ({
    _tag: "Ratio",
    numeratorMeasureId,
    denominatorMeasureId: "revenue",
  });
  // The period is `day`, so `country` is a valid breakdown and `day` repeats the period.
  const preAggregated = (breakdown: string) => ({
    _tag: "PreAggregated",
    rollupBehavior: "Additive",
    allowedGroupByFieldIds: ["day"],
    groupingSets: { periodFieldId: "day", breakdownFieldIds: [breakdown], totalMarkerColumn: "t" },
  });

  it.each([
    ["as it is", {}],
    ["a pivot over a grouped dimension", { initialQuery: { ...query, pivotFieldIds: ["day"] } }],
    ["a ratio of measures", withMeasure(ratioTo("revenue"))],
    ["a filtered aggregate of a dimension", withMeasure(filtered("country"))],
    ["grouping sets", withMeasure(preAggregated("country"))],
  ])("accepts a consistent document: %s", (_, change) => {
    expect(problemsOf(ExplorationDocument, { ...document, ...change })).toEqual([]);
  });

  // Each case is well formed by itself and breaks one relation between parts of the document, such
  // as an id without a field or a field in the wrong role.
  it.each([
    ["a field id twice", { fields: [day, day, revenue, country] }],
    [
      "a pivot over a dimension that the query does not group by",
      { initialQuery: { ...query, pivotFieldIds: ["country"] } },
    ],
    [
      "a sort on an unknown field",
      { initialQuery: { ...query, sorts: [{ ...query.sorts[0], fieldId: "x" }] } },
    ],
    [
      "a query that groups by a measure",
      { initialQuery: { ...query, dimensionFieldIds: ["revenue"] } },
    ],
    ["time grains of a text field", { fields: [day, { ...country, timeGrains: [] }, revenue] }],
    ["a ratio of itself", withMeasure(ratioTo("other"))],
    ["a filtered aggregate of a measure", withMeasure(filtered("revenue"))],
    ["a breakdown by the period", withMeasure(preAggregated("day"))],
    ["an unknown join path", { fields: [{ ...day, joinPathIds: ["p"] }, country, revenue] }],
    ["a strategy twice", { capabilities: [{ _tag: "Execute", strategies: ["DuckDb", "DuckDb"] }] }],
    ["a drill to an unknown target", { capabilities: [{ _tag: "Drill", targetIds: ["t"] }] }],
    [
      "a warehouse source without a model",
      {
        source: {
          ...source,
          warehouseSource: { _tag: "MetricWarehouseQuery", sourceNodeVersionId: "v" },
        },
      },
    ],
  ])("refuses an inconsistent document: %s", (_, change) => {
    // One check covers these relations and reports one message for all of them, so the title of
    // the case has to tell which rule was broken. Comparing the whole list also shows that the
    // change causes no other problem.
    expect(problemsOf(ExplorationDocument, { ...document, ...change })).toEqual([
      ": exploration references, field roles, query state, and capabilities must be internally consistent",
    ]);
  });

  it("an exploration offers everything except drilling by default", () => {
    // Decoding gives the fields their branded ids, which the function's parameter type requires.
    const { fields } = Schema.decodeUnknownSync(ExplorationDocument)(document);
    expect(buildExplorationCapabilities(fields, { warehouseExecution: true })).toEqual([
      { _tag: "ChangeDimensions", fieldIds: ["day", "country"] },
      { _tag: "ChangeMeasures", fieldIds: ["revenue"] },
      { _tag: "Filter", fieldIds: ["day", "country"] },
      { _tag: "Sort", fieldIds: ["day", "country", "revenue"] },
      { _tag: "Pivot", fieldIds: ["day", "country"] },
      { _tag: "Execute", strategies: ["MaterializedResult", "DuckDb", "Warehouse"] },
    ]);
  });
});

it("replaces the fields of a filtered aggregate only if all of them have a replacement", () => {
  // The field `a` occurs on both sides of `b`, below an `And` inside a `Not`, so the tests cover
  // repeats, order and both kinds of nesting. The literal operand adds no field id.
  const aggregateOver = (a: string, b: string) =>
    Schema.decodeUnknownSync(FilteredAggregate)({
      _tag: "FilteredAggregate",
      operation: "Count",
      operand: { _tag: "Literal", value: { _tag: "Number", value: 1 } },
      filter: {
        _tag: "Not",
        predicate: {
          _tag: "And",
          predicates: [
            { _tag: "ScalarPredicate", fieldId: a, operator: "Equals", value: { _tag: "Null" } },
            { _tag: "NullPredicate", fieldId: b, operator: "IsNull" },
            { _tag: "SetPredicate", fieldId: a, operator: "In", values: [{ _tag: "Null" }] },
          ],
        },
      },
    });
  const aggregate = aggregateOver("a", "b");
  expect(filteredAggregateFieldIds(aggregate)).toEqual(["a", "b", "a"]);
  const renamed = (id: ExplorationFieldId) => ExplorationFieldId.make(`${id}2`);
  // Both occurrences of `a` must become `a2`, while the operand, operators and values stay the
  // same.
  expect(remapFilteredAggregateFieldIds(aggregate, renamed)).toEqual(aggregateOver("a2", "b2"));
  // `a` has a replacement and `b` has none, so the result must be undefined and not an aggregate
  // that is replaced in part.
  const onlyA = (id: ExplorationFieldId) => (id === "a" ? id : undefined);
  expect(remapFilteredAggregateFieldIds(aggregate, onlyA)).toBeUndefined();
});

it("adds empty lists of filters and sorts to a local execution plan that lacks them", () => {
  // The empty dimension list, the zero estimates and the row limit of 1 are the smallest values
  // that the schema accepts.
  const plan = {
    _tag: "DuckDb",
    organizationId: "o",
    nodeId: "n",
    nodeVersionId: "v",
    nodeRunId: "r",
    semanticModel: {
      _tag: "Metric",
      metricId: "m",
      metricVersionId: "mv",
      sourceRevision: { _tag: "NodeVersion", nodeVersionId: "v" },
    },
    dimensionFieldIds: [],
    rollups: [{ fieldId: "f", operation: "Sum" }],
    rowLimit: 1,
    estimatedInputRows: 0,
    estimatedInputBytes: 0,
  };
  const decoded = Schema.decodeUnknownSync(ExplorationExecutionPlan)(plan);
  // The defaults become part of the encoded plan, so a plan that is read and written again differs
  // from its stored form by the two lists.
  expect(Schema.encodeSync(ExplorationExecutionPlan)(decoded)).toEqual({
    ...plan,
    filters: [],
    sorts: [],
  });
});
