/** Measures how long it takes to load the SQL grammar, and to check queries of 200 lines. */
const startedAt = performance.now();
const { GenericSqlDialect } = await import("./generic-sql.ts");
const dialect = new GenericSqlDialect();
check(0);
const firstMs = performance.now() - startedAt;

const laterMs = Array.from({ length: 20 }, (_, index) => {
  const checkStartedAt = performance.now();
  check(index + 1);
  return performance.now() - checkStartedAt;
}).toSorted((a, b) => a - b);

console.log(`loading and the first query: ${firstMs.toFixed(0)} ms (aim: about 300 ms)`);
console.log(
  `later queries: ${laterMs[10]!.toFixed(0)} ms, slowest ${laterMs.at(-1)!.toFixed(0)} ms (aim: about 20 ms)`,
);

/** Each query has a different text, because the dialect caches the syntax tree of the last one. */
function check(number: number): void {
  const steps = Array.from({ length: 18 }, (_, step) => stepOf(number, step));
  const sql = `with ${steps.join(",\n")}
select s.id, count(distinct s.region) as regions
from step_0 as s
order by regions desc`;
  const errors = dialect.validate(sql);
  if (errors.length > 0) throw new Error(`The query should be valid: ${errors[0]!.message}`);
}

function stepOf(number: number, step: number): string {
  return `step_${step} as (
  select o.id, o.region,
    coalesce(o.amount, 0) * (1 + o.tax_${number} / 100) as total,
    case when o.status in ('new', 'open') then 1 else ${number} end as is_open
  from sales.orders as o
  left join sales.customers as c on c.id = o.customer_id and not c.is_deleted = 1
  where o.created_at between '2025-01-01' and '2025-12-31'
    and (o.note like '%a%' or o.note is null)
    and exists (select 1 from sales.items as i where i.order_id = o.id)
  group by o.id, o.region
)`;
}
