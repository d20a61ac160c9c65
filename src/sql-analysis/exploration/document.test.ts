import { Schema } from "effect";
import { expect, it } from "vitest";
import { FilteredAggregate } from "../../agent-rpc/records/exploration-model.ts";
import type { DatasetCatalogEntry } from "../../sql/dataset-catalog.ts";
import { decodeParseReply, statementsOf } from "../parse-reply.ts";
import { analysisForTests } from "../testing/marked-sql.ts";
import { parseReply } from "../testing/parse-service.ts";
import { dataset, fieldJoin } from "../testing/shop.ts";
import {
  deriveSavedQueryExploration,
  deriveWarehouseQueryExploration,
  type SavedQuery,
} from "./document.ts";

const { run } = analysisForTests();

/** A documented dataset in which each column is also a dimension. */
function snapshot(name: string, columns: string, more?: Partial<DatasetCatalogEntry>) {
  const entry = dataset(name, columns, more);
  const dimensions = Object.fromEntries(
    entry.columnSchema.map((column) => [
      column.name,
      { ...column, sql: `\${TABLE}.${column.name}` },
    ]),
  );
  return { documentationSnapshotId: `docs-${name}`, dataset: { ...entry, dimensions } };
}

const paidOnly = Schema.decodeSync(FilteredAggregate)({
  _tag: "FilteredAggregate",
  operation: "Sum",
  operand: { _tag: "Field", fieldId: "amount" },
  filter: { _tag: "NullPredicate", fieldId: "status", operator: "IsNotNull" },
});
const orders = {
  ...snapshot(
    "shop.orders",
    "customer_id int; status string; amount number; created_at timestamp",
    {
      measures: {
        revenue: { name: "Revenue", type: "sum", sql: "SUM(${TABLE}.amount)", format: "usd" },
        rows: { name: "Rows", type: "count", sql: "COUNT( * )" },
        buyers: { name: "Buyers", type: "count_distinct", sql: 'count(distinct "customer_id")' },
        paid: { id: "paid", name: "Paid", type: "sum", sql: "…" },
        // This measure is never offered, because it computes more than the maximum of a column.
        odd: { name: "Odd", type: "max", sql: "MAX(amount * 2)" },
      },
      joins: { customer: fieldJoin("customer_id", "customers", "id") },
    },
  ),
  filteredAggregates: new Map([["paid", paidOnly]]),
};

const savedQuery = (sql: string, more?: Partial<SavedQuery>): SavedQuery => ({
  sql,
  dialect: "bigquery",
  rowCount: 99,
  byteSize: 1,
  resultFields: [
    { name: "d", valueType: "Timestamp" },
    { name: "m", valueType: "Number" },
  ],
  catalogSnapshots: [orders, snapshot("customers", "id int; region string")],
  organizationId: "org",
  visualizationId: "vis",
  queryNodeId: "node",
  queryNodeVersionId: "version",
  analyticalDatabaseConfigId: "db",
  nodeRunId: "run",
  ...more,
});
const explore = (sql: string) => run(deriveSavedQueryExploration(savedQuery(sql)));

it("opens with the saved query, and also offers the other documented fields of its dataset", async () => {
  const document = await explore(
    "select timestamp_trunc(created_at, month) d, sum(amount) m from p.shop.orders group by 1 limit 100",
  );
  expect(document?.initialQuery).toMatchObject({
    dimensionFieldIds: ["d"],
    measureFieldIds: ["m"],
    timeGrainSelections: [{ fieldId: "d", grain: "Month" }],
    rowLimit: 1_000,
  });
  const idOf = (name: string) => document?.fields.find((field) => field.name === name)?.id;
  expect(document?.fields).toMatchObject([
    { id: "d", label: "created_at", timeGrains: ["Month", "Quarter", "Year"] },
    { id: "m", label: "Revenue", format: "usd", aggregation: { rollupBehavior: "Additive" } },
    {
      name: "customer_id",
      valueType: "Number",
      id: expect.stringMatching(/^dimension:[0-9a-f]{32}$/),
    },
    { name: "status" },
    { name: "amount" },
    { name: "created_at", timeGrains: ["Day", "Week", "Month", "Quarter", "Year"] },
    { name: "Rows", aggregation: { _tag: "CountRows" } },
    { name: "Buyers", aggregation: { _tag: "CountDistinct", fieldId: idOf("customer_id") } },
    {
      id: "measure:paid",
      aggregation: { operand: { fieldId: idOf("amount") }, filter: { fieldId: idOf("status") } },
    },
  ]);
});

it.each([
  [
    "select s.x d, s.y m from (select date(created_at) x, count(*) y from orders group by 1) s",
    "created_at Rows customer_id status amount created_at Revenue Buyers Paid",
    0,
  ],
  [
    "select s.area d, avg(o.amount) m from orders o join (select c.id, c.region area from customers c) s on s.id = o.customer_id group by 1",
    "region m customer_id status amount created_at id Revenue Rows Buyers Paid",
    1,
  ],
  [
    "select region d, count(distinct status) m from orders o join customers c on c.id = o.customer_id group by 1",
    "region m customer_id status amount created_at id Revenue Rows Buyers Paid",
    1,
  ],
  [
    "with a as (select o.* except (amount) from orders o where o.status = 'x'), b as (select a.* from a) select status d, count(*) m from b group by 1",
    "status Rows customer_id created_at Buyers",
    0,
  ],
  [
    "with a as (select o.status, row_number() over (order by o.amount) n from orders o qualify n = 1) select status d, count(*) m from a group by 1",
    "status Rows",
    0,
  ],
  [
    "with j as (select o.amount, c.region area from orders o join customers c on o.customer_id = c.id) select j.area d, sum(j.amount) m from j group by 1",
    "region Revenue customer_id amount id Rows Buyers",
    1,
  ],
  [
    "with orders as (select distinct * from shop.orders) select status d, sum(amount) m from orders group by 1",
    "status Revenue customer_id amount created_at Buyers",
    0,
  ],
])("offers the fields visible through CTEs and subqueries: %s", async (sql, labels, joinPaths) => {
  const document = await explore(sql);
  expect(document?.fields.map(({ label }) => label).join(" ")).toBe(labels);
  expect(document?.joinPaths).toHaveLength(joinPaths);
});

const SELECT = "select status d, count(*) m";
it.each<[string, string, Partial<SavedQuery>?]>([
  ["RootExpressionUnavailable", "select 1; select 2"],
  ["SemanticProjectionUnavailable", "select status, count(*) from orders group by 1"],
  ["UnsupportedSqlStructure", `${SELECT} from orders group by 1 limit 99`],
  ["UnsupportedSqlStructure", `${SELECT} from orders group by rollup (status)`],
  ["NoCatalogSnapshots", `${SELECT} from orders`, { catalogSnapshots: [] }],
  [
    "InvalidCatalogSnapshot",
    `${SELECT} from orders`,
    { catalogSnapshots: [{ ...orders, documentationSnapshotId: "" }] },
  ],
  [
    "InvalidCatalogSnapshot",
    `${SELECT} from orders group by 1`,
    { catalogSnapshots: [snapshot("orders", "status string", { measures: { m: null as never } })] },
  ],
  [
    "ProjectionLineageUnresolved",
    `${SELECT} from orders o join (select * from customers) c on c.id = o.customer_id`,
  ],
  [
    "CteLineageUnresolved",
    `with a as (select b.* from b), b as (select a.* from a) ${SELECT} from a`,
  ],
  ["TableLineageUnresolved", `${SELECT} from customers c join orders o on c.id = o.customer_id`],
  ["SelectedFieldResolutionFailed", "select status d, sum(amount * 2) m from orders group by 1"],
  ["ExplorationContractDecodeFailed", `${SELECT} from orders group by 1`, { nodeRunId: "" }],
])("gives the reason %s for a query that cannot be explored: %s", (reason, sql, more) => {
  const query = savedQuery(sql, more);
  const expressions = statementsOf(decodeParseReply(parseReply(query)))!;
  expect(deriveWarehouseQueryExploration({ ...query, expressions })).toMatchObject({
    diagnostic: { reason },
  });
});
