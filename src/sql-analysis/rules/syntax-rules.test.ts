import { it } from "vitest";
import { analysisForTests } from "../testing/marked-sql.ts";

const { expectDiagnostics } = analysisForTests();

it("reports columns that are neither grouped nor aggregated", () =>
  expectDiagnostics(`
select status, o.amount, sum(id) / amount as share, sum(id) over (partition by status)
                 ^^^^^^ error: Column 'o.amount' must appear in the GROUP BY clause or be used in an aggregate function
                                   ^^^^^^ error: Column 'share' must appear…
                                                        ^^ error: Window expression references 'id' which is neither grouped nor aggregated in this SELECT scope
from orders o group by 1;
select md5(status), initcap(status) as s from orders group by id
           ^^^^^^ error: must appear in the GROUP BY clause…
                            ^^^^^^ error: Column 's' must appear…`));

it("reports window functions in places where SQL does not allow them", () =>
  expectDiagnostics(`
select sum(amount) over (order by max(amount) over ()) from orders
       ^^^ error: Window functions cannot be nested. 'SUM'…
join customers on min(amount) over () > 1
                  ^^^ error: Analytic function 'MIN' not allowed in JOIN ON clause.…
where sum(amount) over () > (select count(*) over () from refunds)
      ^^^ error: Window function 'SUM' cannot be used in a WHERE clause.…`));

it.each([
  [
    "trino",
    `
select 1 from "prepare", prepare where true
                         ^^^^^^^ warning: 'prepare' is a reserved keyword in Trino. Quote it as "prepare"`,
  ],
  [
    "bigquery",
    `
select id as rows, cast(labels as string), cast(labels as array<string>),
             ^^^^ error: 'rows' is a reserved keyword in BigQuery and cannot be used as an unquoted alias. Quote it as \`rows\` or rename it (e.g. rows_count).
                        ^^^^^^ error: Use ARRAY_TO_STRING(labels, ',') instead.…
json_value(doc, '$.$id'), json_query(if(true, doc, null), "$['a b']"),
                ^^^^^^^ error: JSON_VALUE has an invalid BigQuery JSONPath ('$.$id'). Keys with special characters like $ must be double-quoted in JSONPath. Use '$."$id"' instead.
                                                          ^^^^^^^^^^ error: Use '$."a b"' instead.…
extract(day from current_date()) from sales.carts;
select extract(day from created_at), extract(day from created_at - order_date) from orders
                                     ^^^^^^^ error: EXTRACT does not support arguments of type interval`,
  ],
  [
    "snowflake",
    `
select listagg(status), 'STRING_AGG(', string_agg(status, ','), STRING_AGG(id, ',') from orders
                                       ^^^^^^^^^^ error: Snowflake does not support STRING_AGG.…
                                                                ^^^^^^^^^^ error: Snowflake does not support STRING_AGG.…`,
  ],
  [
    "starrocks",
    `
with t as (select payload as p from events group by 1 order by payload) select 1 from orders
                  ^^^^^^^ error: JSON columns cannot be used in GROUP BY clauses…
                                                               ^^^^^^^ error: JSON columns cannot be used in ORDER BY clauses…`,
  ],
  [
    "redshift",
    `
select json_extract_path_text(doc, 'a'), is_valid_json(doc), doc:a.b, array_agg(id) from sales.carts;
       ^^^^^^^^^^^^^^^^^^^^^^ error: JSON_EXTRACT_PATH_TEXT does not work on SUPER columns.…
                                         ^^^^^^^^^^^^^ error: IS_VALID_JSON does not work on SUPER columns.…
                                                             ^^^^^^^ error: (doc:a.b). Use JSON_EXTRACT_PATH_TEXT(doc, 'a', 'b') instead.…
                                                                      ^^^^^^^^^ error: Redshift does not support ARRAY_AGG.…
select json_extract_path_text(kind, "kind"), concat(kind, kind), concat('a', kind) from events;
       ^^^^^^^^^^^^^^^^^^^^^^ error: Use 'kind' instead of "kind".…
                                                                 ^^^^^^ warning: Redshift CONCAT() fails…
select percentile_cont(0.5) within group (order by id), count(distinct id),
       ^^^^^^^^^^^^^^^ error: Redshift does not support PERCENTILE_CONT with COUNT DISTINCT. Split into separate CTEs.
percentile_disc(0.5) within group (order by id), listagg(status) within group (order by id desc) from orders;
                                                 ^^^^^^^ error: LISTAGG conflicts with PERCENTILE_CONT.…
select case when id = 1 then 'a'::varchar end, case when id = 2 then 'b' end from orders limit 1
                                               ^^^^ warning: Redshift CASE expressions require explicit type casts…
                                                                                         ^^^^^ error: Redshift requires parentheses…
union all (select '', '' limit 1) union all select '', '' limit 5`,
  ],
])("reports SQL that %s refuses", (dialect, text) => expectDiagnostics(text, dialect));

it("finds the place of a finding whose syntax node has no position", () =>
  expectDiagnostics(
    `
select listagg(o.id) within group (order by o.id),
  listagg(status) within group (order by status)
  ^^^^^^^ error: LISTAGG conflicts with LISTAGG…
from orders o join customers c on o.customer_id = c.id
  and cast(status as date) = cast(name as text)
           ^^^^^^ error: Type mismatch in comparison: date vs string`,
    "redshift",
  ));
