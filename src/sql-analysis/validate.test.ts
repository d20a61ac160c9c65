/*
 * Feeds SQL to the validation and compares the reported errors with the expected ones. Lists of
 * valid queries, grouped by dialect, must produce no error, and the PostgreSQL and DuckDB lists
 * are also executed in real engines, so that the lists themselves cannot drift from what those
 * databases accept. The remaining tests use small catalogues or unusual input to pin down single
 * rules, exact positions and the handling of failures. All validations share one runner, and the
 * sample catalogue is used unless a test passes its own.
 */
import { DuckDBInstance } from "@duckdb/node-api";
import { PGlite } from "@electric-sql/pglite";
import { describe, expect, it, onTestFinished } from "vitest";
import { DatasetCatalogEntry } from "../agent-rpc/records/dataset-catalog.ts";
import { analysisForTests } from "./testing/marked-sql.ts";
import { dataset, shop } from "./testing/shop.ts";
import { validateSql } from "./validate.ts";

/**
 * One runner serves every test below. It has to supply the `SqlAnalysis` service, which
 * `validateSql` asks for before it does anything else.
 */
const { run } = analysisForTests();
/**
 * Keeps only the messages of the errors. Warnings and performance warnings are dropped, so a query
 * that is expected to give an empty list may still have some of those.
 */
const errorsOf = async (sql: string, dialect: string, catalog = shop) =>
  (await run(validateSql(sql, catalog, dialect))).errors.map(({ message }) => message);

/**
 * One query per line, because the text is later split at line breaks: a wrapped query would become
 * two broken ones, and a blank line in the middle an empty one. Many lines test which name a scope
 * sees. In `with orders as (select id, 1 as one from orders), b as (select * from orders) select
 * one from b`, the first CTE is not recursive and so reads the real table, while `b` reads the CTE
 * and therefore has the column `one`.
 */
const BOTH_ENGINES = `
select o.id, name from orders o, customers c where c.id = o.customer_id
select id, name from orders join customers using (id)
select id from orders natural join customers
select name, total from customers c join (select customer_id, sum(amount) total from orders group by 1) t on t.customer_id = c.id
select c.name, x.top from customers c left join lateral (select max(amount) top from orders where customer_id = c.id) x on true
select n, word from (values (1, 'a')) v(n, word)
select g, id from generate_series(1, 3) g, orders
select o.id, name, reason from (orders o join customers c on c.id = o.customer_id) left join refunds r on r.order_id = o.id
select reason from orders join refunds on order_id = id join customers c on c.id = customer_id
with t(a, b) as (select id, amount + 1 from orders) select a, b from t
with orders as (select id, 1 as one from orders), b as (select * from orders) select one from b
with recursive t as (select 1 as n union all select n + 1 from t where n < 3) select n from t
with t as (select id from orders) select id from t union select id from t except select order_id from refunds
select id from (select id from orders union all select order_id from refunds) both_kinds
select id from ((select id from orders)) t
select tag, n from orders, unnest(tags) with ordinality as t(tag, n)
select name, exists (select amount from orders where customer_id = c.id) from customers c
select name, array(select amount + c.id from orders where region = status) from customers c
select (select max(x) from (select amount + c.id as x from orders) t) from customers c
select to_json(c), current_user from customers c
select i, nm from customers c(i, nm)
select upper(status) || '!', amount + 1, count(*) from orders group by status, amount
select Date_Trunc('month', o.created_at) + interval '1 day', count(*) from orders o group by date_trunc('month', CREATED_AT)
select (amount + 1) * 2 from orders group by (amount + 1)
select lower(status) as s, lower(status) || 'x', count(*) from orders group by s
select status, sum(sum(amount)) over (partition by status), rank() over (order by count(*)) from orders group by 1
select status, count(*) filter (where amount > 1), percentile_cont(0.5) within group (order by amount), regr_slope(amount, id) from orders group by status
select status, order_date, grouping(order_date), (select max(id) from customers) from orders group by status, rollup (order_date)
select status, string_agg(status, ',' order by id), array_agg(distinct id) from orders group by status
select sum((select row_number() over () from refunds limit 1)) over () from orders
select o.id from orders o join customers c on c.signup_date > '2024-01-01' and c.active = 'true' and c.signup_date < o.created_at
with m as (select cast(created_at as varchar) || '' as order_date from orders) select name from m join customers c on m.order_date = c.name
with t as (select o.name as order_date from customers o) select o.id from orders o join customers c on o.order_date = c.signup_date
select (select sum(amount) / length(name) from orders where customer_id = c.id group by customer_id) from customers c
select reason from refunds join (orders o join customers c on c.id = customer_id) on order_id = o.id and name = reason
select reason from orders join (refunds join customers on order_id = id) on name = status
with a as (select id + 0 as sold_date from orders), b as (select sold_date as k from a) select name from b join customers c on b.k = c.id
select amount from orders, refunds join customers on order_id = id
with v as (select lead(signup_date) over (order by id) as ends from customers) select 1 from v join orders o on o.created_at < coalesce(v.ends, '9999-12-31')
select table_name, column_name from information_schema.columns`;

/**
 * The keys are the dialect names handed to `validateSql`, so a new key is enough to add a group of
 * tests. The `postgres` and `duckdb` lists are also executed, which limits them to the four tables
 * created further down and to the engine's own views; the other lists are only validated. For
 * DuckDB, the replacement cuts out the shared query on `information_schema`: a dot in the pattern
 * matches no line break, so exactly one line goes. Backticks that belong to the SQL must be
 * escaped inside these template strings.
 */
const VALID = {
  postgres: `${BOTH_ENGINES}
with t as (select created_at::date, count(*) from orders group by 1) select created_at, count from t
with m as (select to_char(created_at, 'YYYY-MM') as month from orders) select name from m join customers c on m.month = c.name
select to_char, bool_and, t.case, max from (select to_char(now(), 'YYYY'), bool_and(active), case when true then 1 end, (select max(id) from orders) from customers) t
with v as (select '2020-01-01' as since union all select signup_date from customers) select 1 from v join orders o on o.created_at < v.since
select payload ->> 'a', e.key from events, json_each(payload) e
select distinct on (status) status, extract(year from created_at), normalize(status, NFKC), unnest from orders, unnest(tags)
select locktype, l.pid from pg_locks l join PG_CATALOG.pg_stat_activity a on a.pid = l.pid
select relname, nspname from pg_class c join pg_catalog.pg_namespace n on n.oid = c.relnamespace
select is_generated from information_schema.columns
with t as (select * from pg_class) select relkind from t`,
  duckdb: `${BOTH_ENGINES.replace(/\n.*information_schema.*/, "")}
select amount * 2 as twice, twice + 1 as more from orders
select status, sum(amount) as total, total / count() from orders group by status
select status, max(amount, 2), first(id), list(id), mad(amount), arg_max(id, amount), product(id), quantile_cont(amount, 0.5) from orders group by status
select status, order_date, count(*) from orders group by all
select id, amount from orders semi join customers c on c.id = customer_id
select status.upper(), [t || 'x' for t in tags], list_transform(tags, lambda t: t || status), {'a': id} from orders
select id from (select * exclude (id) from orders) o, customers
select total from (select * rename (amount as total) from orders)
select reason from (select id from orders union all by name select reason from refunds union all select 1, 2)
select amount from (select columns('a.*') from orders)
select x from orders o, (select o.id + 1 as x)
select paid from orders pivot (sum(amount) for status in ('paid'))
select payload.a.b, e.payload.a, struct_pack(a := kind) from events e
select rowid, id from orders
select table_name from duckdb_tables`,
  bigquery: `
select address.city, c.address.zip, sku, i.sent, place, part from \`my-project.sales.carts\` c, unnest(items) i with offset as place, unnest(i.parts)
select label, (select max(sku) from unnest(items)), (select count(sku) from c.items) from sales.carts c, c.labels label
select carts.id, _PARTITIONTIME from orders join sales.carts on carts.id = orders.id
with t as (select address from sales.carts) select address.city from t group by address
select id as index, json_extract_scalar(doc, "$['a.b']"), json_value(doc, '$."a.$b"') from sales.carts
select date_trunc(order_date, week(monday)), last_day(order_date, month), time_diff(time(created_at), current_time(), minute) from ORDERS
select status, array_agg(id ignore nulls order by amount limit 1)[offset(0)], safe_divide(countif(id > 1), count(*)) from orders group by 1
select sku from sales.carts c cross join unnest(c.items) i join orders o on i.sent = o.order_date and o.status = '2024-01-01'
select column_name from \`my-project\`.sales.INFORMATION_SCHEMA.COLUMNS
select column_name from \`my-project.sales.INFORMATION_SCHEMA.COLUMNS\`
select job_id from \`region-us\`.INFORMATION_SCHEMA.JOBS
select table_id from sales.__TABLES__
select status, hll_count.merge(id), kll_quantiles.init_int64(id), st_extent(id) from orders group by status`,
  snowflake: `
select f.value:sku::string, payload:a.b from events, lateral flatten(input => payload:items) f
select value from events, table(flatten(payload))
select status, listagg(id, ',') within group (order by id), count(id, amount) as n, n + 1 from orders group by status
select dateadd(day, 1, order_date), timeadd(hour, 1, created_at) from orders qualify row_number() over (order by id) = 1
select id from SHOP.SALES.CARTS
select table_name from shop.information_schema.columns
select query_id from snowflake.account_usage.query_history
select metadata$filename, o.metadata$row_id from orders o
select status, hll(id), minhash(5, id) from orders group by status`,
  redshift: `
select doc.a.b, c.doc.a, i.sku from sales.carts c, c.doc.items i
select status, listagg(id, ',') within group (order by id), median(amount) as m, m * 2, sysdate from orders group by 1
select datediff(day, order_date, getdate()) from orders
select column_name from SVV_COLUMNS
select query_text from sys_query_history
select "$path", id from orders`,
  databricks: `
select id, label from sales.carts lateral view explode(labels) t as label
select status, first(id), percentile_approx(amount, 0.5), collect_list(id), count(id, amount) from orders group by status
select id from orders left anti join customers c on c.id = customer_id
select address.city, transform(labels, x -> upper(x)) from sales.carts
select status, first_value(id), last_value(id) ignore nulls from orders group by status
select _metadata.file_path, o._metadata.file_name, _commit_version from orders o
select usage_date from system.billing.usage`,
  trino: `
select tag, max(amount, 3), approx_percentile(amount, 0.5), arbitrary(id), map_agg(id, status) from orders cross join unnest(tags) as t(tag) group by tag
select date_diff('day', order_date, current_date) from orders
select column_name from hive.information_schema.columns
select state from system.runtime.queries
select "$path", json_value(status, 'lax $.a' returning integer) from orders`,
  mssql: `
select top 5 [status], total = sum(amount), count_big(*), stdevp(amount) from orders group by [status]
select datename(month, order_date), datepart(yy, order_date), convert(varchar, id), x.r from orders o cross apply (select top 1 reason r from refunds where order_id = o.id) x
with t as (select 1 as n union all select n + 1 from t where n < 3) select n from t
select column_name from information_schema.columns
select name from master.sys.tables
select name from sysobjects`,
  starrocks: `
select status, ndv(id), group_concat(status), bitmap_union_count(to_bitmap(id)) from orders group by status
select unnest from orders, unnest(tags)
select cast(payload -> 'a' as varchar) as payload from events order by payload
select table_name from INFORMATION_SCHEMA.TABLES`,
};
/**
 * The lists start with a line break, which would yield an empty first query without the trim.
 */
const queriesOf = (text: string) => text.trim().split("\n");

// Each entry is a pair that is spread over the two parameters, and the title takes its first
// value, the dialect.
describe.each(Object.entries(VALID))("reports no error for valid SQL in %s", (dialect, text) => {
  // Every query is a test of its own, so a failure names the query and does not hide those after
  // it.
  it.each(queriesOf(text))("accepts the query %s", async (sql) => {
    expect(await errorsOf(sql, dialect)).toEqual([]);
  });
});

// The tables stay empty, so this checks that the engines accept the syntax, names and types, not
// which rows come back.
it("the queries that should be valid also run in a real PostgreSQL and DuckDB", async () => {
  const postgres = new PGlite();
  // Without a path, DuckDB keeps the database in memory, so nothing is left on disk and each run
  // starts with no tables.
  const duckdb = await (await DuckDBInstance.create()).connect();
  // Registered before any statement runs, so both engines are closed even if the test fails. The
  // `finally` closes DuckDB also when closing PostgreSQL is rejected.
  onTestFinished(() => postgres.close().finally(() => duckdb.closeSync()));
  for (const name of ["orders", "customers", "refunds", "events"]) {
    // Both engines get the same column types, taken from the sample catalogue, so a type used in
    // these four datasets must exist in PostgreSQL and in DuckDB.
    const columns = shop.get(name)!.columnSchema.map((column) => `${column.name} ${column.type}`);
    // Without an argument, `join` puts commas between the columns: `a INT` and `b TEXT` become `(a
    // INT,b TEXT)`.
    const create = `create table ${name} (${columns.join()})`;
    await Promise.all([postgres.exec(create), duckdb.run(create)]);
  }
  const refused: string[] = [];
  // Takes the query first and returns the handler for its error. As the handler does not throw,
  // the loops go on after a refused query and collect every refusal in one run.
  const note = (sql: string) => (error: Error) => refused.push(`${sql}: ${error.message}`);
  for (const sql of queriesOf(VALID.postgres)) await postgres.query(sql).catch(note(sql));
  for (const sql of queriesOf(VALID.duckdb)) await duckdb.run(sql).catch(note(sql));
  // Comparing the whole list with an empty one makes the failure message show each refused query
  // with the engine's reason.
  expect(refused).toEqual([]);
});

// The name is written in mixed case because the merge must find the dataset's key regardless of
// case. It then stores the combined entry under that same key, `Information_Schema.Tables`,
// instead of adding a second table whose name differs only in case.
it("knows all columns of a system view that a dataset documents, without changing the dataset", async () => {
  const name = "Information_Schema.Tables";
  const entry = DatasetCatalogEntry.make({
    id: "t",
    name,
    databaseId: "d",
    columnSchema: [{ name: "owner_team", type: "text" }],
  });
  const catalog = new Map([[name, entry]]);
  // `owner_team` comes only from the dataset and `table_name` only from the system view, so the
  // query passes only if the columns of both are combined.
  expect(await errorsOf(`select owner_team, table_name from ${name}`, "postgres", catalog)).toEqual(
    [],
  );
  // The merge has to work on a copy of the map and build a new entry. Had it written into its
  // input, the map would hold more tables or the entry more than its one column.
  expect([catalog.size, entry.columnSchema.length]).toEqual([1, 1]);
});

// The prefix `pg_` alone must not loosen the check of columns. The list must hold exactly one
// error, so a second message about the same column would fail too.
it("reports an unknown column of a dataset that only has a name like a system view", async () => {
  const catalog = new Map([["pg_orders", dataset("pg_orders", "id INT")]]);
  expect(await errorsOf("select idd from pg_orders", "postgres", catalog)).toEqual([
    expect.stringContaining("Field 'idd'"),
  ]);
});

// `sales.carts` in the select list could also be read as a column `carts` of a table `sales`. The
// query stands apart from the PostgreSQL list because that list is executed, and no table
// `sales.carts` is created there.
it("accepts the name of a table with its schema as a reference to a whole row", async () => {
  expect(await errorsOf("select sales.carts from sales.carts", "postgres")).toEqual([]);
});

// Here `u` is a column and `num` one of the members of its type, so the part before the dot must
// not be taken for a missing table.
it("accepts a reference to a field of a union column", async () => {
  const catalog = new Map([["t", dataset("t", "u UNION(num INT, txt VARCHAR)")]]);
  expect(await errorsOf("select u.num from t", "duckdb", catalog)).toEqual([]);
});

// `array[b.n]` builds an array of integers from a plain integer column, so both sides of the
// comparison have the type `INT[]` and the join condition must not count as a type conflict.
it("accepts a join that compares a column of type INT[] with an array", async () => {
  const catalog = new Map([["t", dataset("t", "n INT; list INT[]")]]);
  const sql = "select 1 from t a join t b on a.list = array[b.n]";
  expect(await errorsOf(sql, "postgres", catalog)).toEqual([]);
});

// The second line of the SQL has to start at the left margin, since any indentation would become
// part of the query and shift the expected column.
it("lists errors, warnings and performance warnings separately, and leaves out mere information", async () => {
  const sql = `select nope from payments where state = 'paid' and tier = 3
and id in (select user_id from events)`;
  // Lines and columns count from 0. `nope` follows the 7 characters of `select `, `tier` starts at
  // column 51 of the same line, and `events` at column 31 of the second line. `toMatchObject`
  // ignores further properties of a finding but compares the length of each array, so an extra
  // finding in any of the three lists fails the test.
  expect(await run(validateSql(sql, shop, "postgres"))).toMatchObject({
    isValid: false,
    errors: [{ line: 0, column: 7 }],
    warnings: [{ line: 0, column: 51 }],
    performanceWarnings: [{ line: 1, column: 31 }],
  });
});

describe("the validation of unusual input", () => {
  // Repeats the piece with the word only between the copies: `chain("a", " or ", 3)` gives `a or a
  // or a`. The word must bring its own spaces.
  const chain = (piece: string, word: string, length: number) =>
    Array(length).fill(piece).join(word);
  // About 64,000 characters: 4,000 pieces of 12 characters and 3,999 separators of 4. A chain of
  // `or` usually becomes a tree about as deep as the chain is long, so code that calls itself once
  // per level could run out of stack.
  const condition = chain("status = 'a'", " or ", 4_000);
  // Each row holds a name, the SQL and the expected errors; the title uses only the name, which
  // keeps the huge queries out of the test report. `constructor` is a property that every plain
  // object inherits, so a column lookup that does not check for own properties would wrongly find
  // it. In the row with 4,000 conditions, the chain appears inside an aggregate, beside it and in
  // `where`; it is valid beside the aggregate because `status` is grouped.
  it.each([
    ["an empty text", "", []],
    ["broken SQL", "select (from", [expect.stringMatching(/^SQL syntax error: /)]],
    [
      "a column named like a member of every object",
      "select constructor from orders",
      [expect.stringContaining("Field 'constructor'")],
    ],
    [
      "4,000 conditions",
      `select sum(case when ${condition} then 1 end), ${condition} from orders where ${condition} group by status`,
      [],
    ],
    ["200 unions", chain("select id from orders", " union all ", 200), []],
  ])("reports the right errors for %s", async (_name, sql, errors) => {
    // The whole list is compared, so an expected error must be the only one, and an empty list
    // means that not even a failure of the analysis was reported.
    expect(await errorsOf(sql, "postgres")).toEqual(errors);
  });

  // The two names take different paths. `information_schema.tables` matches a system view, so the
  // broken entry is already used while the catalogues are merged; `t` passes the merge unchanged
  // and is first read by the analysis. A failure on either path must become an ordinary error in
  // the result and not reject the promise.
  it.each(["t", "information_schema.tables"])(
    "reports an error if the catalogue entry of %s is invalid",
    async (name) => {
      // The cast gets a `null` column past the type checker, imitating a malformed entry at run
      // time. The spread makes a new object, so only this test sees the damage.
      const catalog = new Map([
        [name, { ...dataset(name, "a INT"), columnSchema: [null] as never }],
      ]);
      // The pattern is anchored at the start, which tells a failure of the analysis from a finding
      // about the query, such as an unknown field.
      expect(await errorsOf(`select a from ${name}`, "postgres", catalog)).toEqual([
        expect.stringMatching(/^Error analyzing SQL: /),
      ]);
    },
  );
});
