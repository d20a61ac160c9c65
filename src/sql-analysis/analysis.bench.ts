/**
 * Measures how long it takes to check a query of 300 lines that is already parsed, with a catalogue
 * of 2,000 tables.
 */
import { Effect, Layer } from "effect";
import { layerSqlAnalysis } from "./analysis.ts";
import { parseService } from "./testing/parse-service.ts";
import { dataset, fieldJoin } from "./testing/shop.ts";
import { validateSql } from "./validate.ts";

const TABLES = 2_000;
const times = <Item>(length: number, make: (index: number) => Item) =>
  Array.from({ length }, (_, index) => make(index));

const columns = times(50, (index) => `c${index} ${index % 2 ? "VARCHAR = a b" : "INT"}`).join("; ");
const catalog = new Map(
  times(TABLES, (table) => {
    const joins = times(5, (step) => [
      `j${step}`,
      fieldJoin("c0", `s.t${(table + step + 1) % TABLES}`, "c2"),
    ]);
    const measures = { total: { name: "total", type: "sum", sql: "SUM(c4)" } };
    return [
      `s.t${table}`,
      dataset(`s.t${table}`, columns, { joins: Object.fromEntries(joins), measures }),
    ];
  }),
);

const cte = (index: number) => `q${index} as (
  select
${times(8, (column) => `    sum(case when a.c${2 * column + 1} = 'a' then b.c4 end) as m${column},`).join("\n")}
    a.c1
  from p.s.t${index * 90} a
  join p.s.t${index * 90 + 1} b on a.c0 = b.c${index % 2 ? 2 : 6}
  where a.c3 in ('a', 'x') and b.c8 > 1
  group by a.c1)`;
const sql = `with ${times(20, cte).join(",\n")}\nselect m1 from q0`;

console.log(`aim: within 20 ms (${sql.split("\n").length} lines)`);
await Effect.gen(function* () {
  for (const dialect of ["bigquery", "snowflake"]) {
    const timesMs: number[] = [];
    let findings = 0;
    for (let round = 0; round < 101; round++) {
      const startedAt = performance.now();
      const { errors, warnings } = yield* validateSql(sql, catalog, dialect);
      timesMs.push(performance.now() - startedAt);
      findings = errors.length + warnings.length;
    }
    timesMs.sort((one, other) => one - other);
    const [bestMs, medianMs] = [timesMs[0]!, timesMs[50]!];
    console.log(
      `${dialect}: ${medianMs.toFixed(1)} ms (best ${bestMs.toFixed(1)}), ${findings} findings`,
    );
  }
}).pipe(Effect.provide(Layer.provide(layerSqlAnalysis, parseService)), Effect.runPromise);
