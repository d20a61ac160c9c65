/** Measures how long masking 1 MB of SQL takes, and whether twice the text takes twice the time. */
import { maskSqlLexically } from "./sql-lexical-mask.ts";

const TEXTS = {
  queries: "select a.id, 'it''s', \"b\" -- note\nfrom orders a /* all */ where id = 42;\n",
  quotes: "''",
  "quoted quotes": "E'\\''\n",
  "dollar signs": "$",
  "dollar tags": "$a$a",
  "rows of dashes": "E''\n--\n--\n--\n",
  "letters behind a dollar": "$aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa ",
};

console.log("aim: 1 MB in about 300 ms or less, 2 MB in about twice the time of 1 MB");
for (const dialect of ["postgres", "bigquery"]) {
  for (const [name, piece] of Object.entries(TEXTS)) {
    const oneMb = bestOfFive(dialect, piece, 1_000_000);
    const twoMb = bestOfFive(dialect, piece, 2_000_000);
    console.log(
      `${dialect}, ${name}: ${oneMb.toFixed(0)} ms, twice the text ${(twoMb / oneMb).toFixed(1)} times`,
    );
  }
}

function bestOfFive(dialect: string, piece: string, length: number): number {
  const sql = piece.repeat(length / piece.length);
  const timesMs = Array.from({ length: 5 }, () => {
    const startedAt = performance.now();
    const result = maskSqlLexically({ sql, dialect, warehouseSyntax: true });
    // Reads the result: JavaScript puts a concatenated string together only when it is read.
    if (result._tag === "Masked") result.value.sql.includes("insert");
    return performance.now() - startedAt;
  });
  return Math.min(...timesMs);
}
