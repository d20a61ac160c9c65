/** Measures how long the first load of the catalogs takes, and how much memory they need. */
import { getSqlDialectReference } from "./dialect-reference.ts";

const OTHERS = ["bigquery", "duckdb", "mssql", "postgres", "redshift", "snowflake", "trino"];

const heapBefore = process.memoryUsage().heapUsed;
const startedAt = performance.now();
await getSqlDialectReference("starrocks");
const largestMs = performance.now() - startedAt;
for (const dialect of OTHERS) await getSqlDialectReference(dialect);
const allMs = performance.now() - startedAt;
const heapMb = (process.memoryUsage().heapUsed - heapBefore) / 1_000_000;

console.log(`the largest catalog: ${largestMs.toFixed(1)} ms (aim: about 10 ms)`);
console.log(`all eight: ${allMs.toFixed(1)} ms (aim: about 50 ms)`);
console.log(`heap, garbage of the load included: ${heapMb.toFixed(1)} MB (aim: about 3 MB)`);
