import { it } from "vitest";
import { analysisForTests } from "../../testing/marked-sql.ts";

const { expectDiagnostics } = analysisForTests();

/** The messages contain many backquotes. The tests write them as ´, which needs no escaping. */
const expectMarked = (text: string, dialect?: string) =>
  expectDiagnostics(text.replaceAll("´", "`"), dialect);

it.each(["postgres", "duckdb"])(
  "reports conditions that are always or never true because a column has only one value, in %s",
  (dialect) =>
    expectMarked(
      `
select 1 from payments p where state = 'open' and id > 5
                               ^^^^^ warning: ´state´ is ´paid´ in every row (profiled 2024-05-01); ´WHERE state = 'open'´ matches no rows.
and (p.state is not null) and not live and region = 'EU' and region not in ('EU')
       ^^^^^ information: ´WHERE p.state IS NOT NULL´ filters nothing.…
                                  ^^^^ warning: ´WHERE NOT live´ matches no rows.…
                                                             ^^^^^^ warning: is ´EU´ or NULL in every row (5% NULL, profiled 2024-05-01); ´WHERE region NOT IN ('EU')´…
and note = 'a'
    ^^^^ warning: ´note´ is NULL in every row…`,
      dialect,
    ),
);

it("says what a column with only one value means for aggregates and GROUP BY", () =>
  expectMarked(
    `
select count(case when state = 'open' then 1 end), count_if(live),
                       ^^^^^ warning: ´COUNT(CASE WHEN state = 'open' THEN ... END)´ is always 0.…
                                                            ^^^^ information: ´COUNTIF(live)´ counts every row…
sum(2 * if(state = 'open', id, 0)), count(distinct id) filter (where live = false and id > 1)
           ^^^^^ warning: so ´SUM(...IF(state = 'open', ...)...)´ never takes its ´true´ branch.…
                                                                     ^^^^ warning: ´FILTER (WHERE live = FALSE)´ excludes every row, so ´COUNT(...)´ aggregates no rows.…
from payments group by state, region
                       ^^^^^ information: ´GROUP BY state´ does not split groups further.…`,
    "duckdb",
  ));

it("reports compared values that the column does not contain, also through CTEs", () =>
  expectMarked(`
with a as (select method as m, tier from payments), b as (select * from a)
select 1 from b where m in ('card', 'crypto') and -1 = tier
                      ^ warning: ´m´ (from ´payments.method´) has exactly 3 profiled values: ´card´, ´cash´, ´wire´ (profiled 2024-05-01); 'crypto' in ´m IN ('card', 'crypto')´ never matches.
                                                       ^^^^ warning: ´-1 = tier´ never matches.…`));

it.each([
  // the outer join can fill `state` and `live` with NULL
  ["select 1 from orders o left join payments p using (id) where p.state is null and p.live"],
  // an OR, an ordering and a function call: only simple conditions are checked
  ["select 1 from payments where (state = 'x' or id = 1) and state > 'a' and upper(state) = 'X'"],
  // a padded CHAR column, a list that contains a column, and a `!=` that excludes no rows
  ["select 1 from payments where code = 'ab  ' and method in ('x', state) and method != 'x'"],
  // in HAVING, `state` may be the alias
  ["select upper(state) as state from payments group by 1 having state = 'x'"],
  // the subtotals have NULL in `state`
  ["select state from payments group by rollup (state) having state is null"],
  // the other SELECT may return other values
  [
    "select 1 from (select state from payments union select status from orders) t where state = 'x'",
  ],
  // the CTE swaps the names of the two columns
  [
    "with t(method, state) as (select state, method from payments) select 1 from t where state = 'card'",
  ],
  // SQL Server may ignore the case of letters, and Redshift ignores trailing spaces
  ["select 1 from payments where state = 'PAID'", "mssql"],
  ["select 1 from payments where method = 'card '", "redshift"],
])("reports nothing if in doubt: %s", (sql, dialect?: string) => expectMarked(sql, dialect));
