/*
 * Checks the masking of comments and quoted text in SQL, and the quoting of names. Rows written by
 * hand fix the rules of single dialects. Random texts, drawn from the seeded generator at the end,
 * test two properties: outside its spans the masked SQL equals the input, and no statement that
 * PostgreSQL runs disappears. PGlite runs PostgreSQL for this, started once before the comparison
 * and closed after it.
 */
import { PGlite } from "@electric-sql/pglite";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { SQL_DIALECTS } from "./dialect-keys.ts";
import { UnsupportedSqlDialectError } from "./dialect-profiles.ts";
import {
  getSqlIdentifierEscaper,
  maskSqlLexically,
  unescapeSqlIdentifier,
} from "./sql-lexical-mask.ts";

describe("maskSqlLexically", () => {
  // Each row has a dialect, the SQL, and the texts that the mask blanks out. "!" stands for SQL in
  // which a quote or a comment is not closed.
  it.each<[dialect: string, sql: string, cutOut: readonly string[] | "!"]>([
    ["any", `select 'a;b', "c;d" -- e;\r\n; f /* g; */`, [`'a;b'`, `"c;d"`, "-- e;", "/* g; */"]],
    ["any", "'it''s' ''", ["'it''s'", "''"]],
    ["any", "select '''", "!"],
    ["any", "/* a /* b */ c */ /*/ d */", ["/* a /* b */", "/*/ d */"]],
    ["any", "/*/", "!"],
    ["any", "$$a$$ `b` [c] # d // e", []],
    ["toString", "`a` 'b'", ["'b'"]], // a dialect that is named like a member of every object
    ["local", "$$a$$ E'\\'", ["'\\'"]],

    ["postgres", "$fn$ ';$$ $fn$ $$ ; $$", ["$fn$ ';$$ $fn$", "$$ ; $$"]],
    ["postgres", "x$$y$$ $1 é$$ $1a$", []],
    ["postgres", "$é$ ; $é$", ["$é$ ; $é$"]],
    ["postgres", "$a$ b $A$", "!"],
    ["postgres", "E'a\\'b' e'\\\\' 'c\\'", ["'a\\'b'", "'\\\\'", "'c\\'"]],
    ["postgres", "nameE'\\' éE'\\'", ["'\\'", "'\\'"]],
    ["postgres", "E'a' -- b'\r\n\t'\\'c' 'd\\'", ["'a' -- b'\r\n\t'\\'c'", "'d\\'"]],
    ["postgres", "E'a' '\\' E'b'/**/\n'\\'", ["'a'", "'\\'", "'b'", "/**/", "'\\'"]],
    ["postgres", "E'a'\n'b", "!"],
    ["trino", "E'a\\'b'", "!"],

    ["snowflake", "$$ ' $$ $a$ b $a$ é$$", ["$$ ' $$"]],
    ["bigquery", "`a;b` [c]", ["`a;b`"]],
    ["mssql", "[a]]b] `c` 'd'", ["[a]]b]", "'d'"]],

    ["bigquery, warehouse", `'''a'b''c\\'''d''' # e`, [`'''a'b''c\\'''d'''`, "# e"]],
    ["bigquery, warehouse", "`a\\` \"b\\\"c\" 'd\\'e'", ["`a\\`", '"b\\"c"', "'d\\'e'"]],
    ["bigquery, warehouse", '"""a"', "!"],
    ["starrocks, warehouse", "'a\\'b' # c", ["'a\\'b'", "# c"]],
    ["databricks, warehouse", "'a\\'b' # c", ["'a\\'b'"]],
    ["snowflake, warehouse", `'a\\'b' "c\\" // d`, ["'a\\'b'", '"c\\"', "// d"]],
    ["redshift, warehouse", "'a\\'b'", ["'a\\'b'"]],
    ["postgres, warehouse", "'a\\' # b", ["'a\\'"]],
  ])("finds the comments and quoted texts in %s SQL: %j", (dialect, sql, cutOut) => {
    const result = maskSqlLexically({
      sql,
      dialect: dialect.replace(", warehouse", ""),
      warehouseSyntax: dialect.endsWith(", warehouse"),
    });
    expect(
      result._tag === "Masked"
        ? result.value.spans.map(({ start, end }) => sql.slice(start, end))
        : "!",
    ).toEqual(cutOut);
  });

  it("returns the spans, the statement separators, and where an unclosed span starts", () => {
    // The emoji takes two UTF-16 units, so the string covers the offsets 4 to 9 and its end is 10.
    // The semicolon at 7 lies inside it, which leaves 1 and 11 as separators. The line feed at 8
    // survives the blanking.
    expect(maskSqlLexically({ sql: "a; E'😀;\n' ; -- b", dialect: "postgres" })).toEqual({
      _tag: "Masked",
      value: {
        sql: "a; E    \n  ;     ",
        statementSeparators: [1, 11],
        spans: [
          { start: 4, end: 10, kind: "SingleQuoted", explicitEscapeString: true },
          { start: 13, end: 17, kind: "Comment", explicitEscapeString: false },
        ],
      },
    });
    expect(maskSqlLexically({ sql: "a /* 'b", dialect: "postgres" })).toEqual({
      _tag: "UnterminatedSqlSpan",
      kind: "BlockComment",
      start: 2,
    });
    expect(maskSqlLexically({ sql: "a $$ /*", dialect: "postgres" })).toEqual({
      _tag: "UnterminatedSqlSpan",
      kind: "QuotedValueOrIdentifier",
      start: 2,
    });
  });

  it.each([...SQL_DIALECTS, "duckdb"])("changes only comments and quotes in %s", (dialect) => {
    for (const sql of randomTexts(500)) {
      for (const warehouseSyntax of [false, true]) {
        const result = maskSqlLexically({ sql, dialect, warehouseSyntax });
        if (result._tag === "UnterminatedSqlSpan") continue;
        let expected = sql;
        for (const { start, end } of result.value.spans) {
          const blank = Array.from(sql.slice(start, end).split("\n"), ({ length }) =>
            " ".repeat(length),
          ).join("\n");
          // Each blank is as long as its span, so the offsets of the later spans still fit the
          // changed text.
          expected = expected.slice(0, start) + blank + expected.slice(end);
        }
        expect(result.value.sql).toBe(expected);
      }
    }
  });
});

describe("maskSqlLexically compared with a real PostgreSQL", () => {
  let postgres: PGlite;
  beforeAll(async () => {
    postgres = new PGlite();
    await postgres.waitReady;
  });
  afterAll(() => postgres.close());

  it("hides no statement that PostgreSQL runs", async () => {
    // The second line continues the escape string, so \' is a quote inside it and the string ends
    // before ;select 2. If it were read as an ordinary string, '' would be a doubled quote, and
    // the string would run on to the last quote and hide a statement.
    const continuedEscapeString = "select E'a'\n'\\'';select 2;--'";
    const missed: string[] = [];
    let severalRan = 0;
    for (const sql of [continuedEscapeString, ...randomTexts(4000)]) {
      // A text that PostgreSQL rejects counts as zero statements, so it cannot be missed.
      const ran = await postgres.exec(sql).then(
        (results) => results.length,
        () => 0,
      );
      if (ran > 1) severalRan += 1;
      const result = maskSqlLexically({ sql, dialect: "postgres" });
      // An unclosed span counts as nothing found, so a text is missed if PostgreSQL runs it but
      // the mask calls it unterminated. Finding more statements than ran is accepted.
      const statements = result._tag === "Masked" ? result.value.sql.split(";") : [];
      const found = statements.filter((statement) => statement.trim() !== "").length;
      if (ran > found) missed.push(sql);
    }
    expect(missed).toEqual([]);
    // Without this, the test would also pass if PostgreSQL rejected every random text.
    expect(severalRan).toBeGreaterThan(50);
  });
});

describe("quoted names", () => {
  it.each(SQL_DIALECTS)("in %s, a name is the same after quoting and unquoting", (dialect) => {
    // The name " becomes """" in PostgreSQL and must come back as one quote. In a replacement
    // string, $& would stand for the matched text. The empty name is left out, because unquoting
    // returns undefined for texts of up to two characters.
    for (const name of ["plain", "a b", '"', "`", "]", "[a]", '""', "a]]b`c\"d'", "$&", "é😀\n"]) {
      const quoted = getSqlIdentifierEscaper(dialect)(name);
      expect(unescapeSqlIdentifier(dialect, quoted)).toBe(name);
    }
  });

  // Unquoting quotes its result again and compares: "a"b" gives a"b, which is quoted as "a""b", so
  // the text was not one quoted name. For mssql, double quotes are tried after brackets.
  it.each([
    ["postgres", '"a""b"', 'a"b'],
    ["postgres", '"a"b"', undefined],
    ["postgres", '""', undefined],
    ["postgres", '"', undefined],
    ["postgres", "`a`", undefined],
    ["mssql", "[a]]b]", "a]b"],
    ["mssql", '"a""b"', 'a"b'],
    ["bigquery", "`a``b`", "a`b"],
  ])("in %s, %s is unquoted as %j", (dialect, text, name) => {
    expect(unescapeSqlIdentifier(dialect, text)).toBe(name);
  });

  it("names cannot be quoted or unquoted for a dialect without a profile", () => {
    expect(() => getSqlIdentifierEscaper("duckdb")).toThrow(UnsupportedSqlDialectError);
    expect(() => unescapeSqlIdentifier("toString", '"a"')).toThrow(UnsupportedSqlDialectError);
  });
});

/**
 * Random mixtures of quotes, comments and statements. Comments are not nested, and each run gets
 * the same texts.
 */
function* randomTexts(count: number): Generator<string> {
  const quotes = `'|'|''|'\n'|\\|\\'|E'|"|$$|$é$`;
  const others = ` |é|x|1|,|;|;select 2;|;select 3|select 1|\n|\n|\r|--|/*a*/`;
  const pieces = `${quotes}|${others}`.split("|");
  let state = 1;
  const below = (limit: number) => {
    // The first state is 48271, and 48271 % 12 is 7, so the first text gets 2 + 7 = 9 pieces. The
    // products stay below 2^53 and are therefore exact. A state of 0 would repeat forever, so the
    // start must not be 0.
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  for (let made = 0; made < count; made += 1) {
    yield `select ${Array.from({ length: 2 + below(12) }, () => pieces[below(pieces.length)]).join("")}`;
  }
}
