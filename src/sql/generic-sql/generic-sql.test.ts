/*
 * Feeds SQL texts to the dialect and compares what comes back: findings, statements, the shape of
 * the syntax tree, entities and suggestions. Nearly all tests share one dialect, so each text also
 * meets whatever state the text before it left behind. Expected errors are written as carets below
 * the SQL, and expected trees as text with parentheses; the helpers at the end turn the real
 * results into the same notation, so that a failed test shows a readable difference.
 */
import { type ParseTree, TerminalNode } from "antlr4ng";
import { ColumnDeclareType } from "dt-sql-parser/dist/parser/common/entityCollector.js";
import { afterEach, describe, expect, it, vi } from "vitest";
import { GenericSqlDialect } from "./generic-sql.ts";

const dialect = new GenericSqlDialect();

describe("the validation of SQL", () => {
  // The number counts only statements at the top level: a query inside an insert adds none, and
  // neither does an empty text or a comment. A semicolon between statements is optional. Some
  // cases use words such as `if`, `left` and `key` as names.
  it.each([
    ["", 0],
    ["-- a\n/* b; */", 0],
    ["SELECT 1;", 1],
    ["select 1; select 2", 2],
    ["select 1 select 2", 2],
    ["with recursive x as (select 1) select distinct a, t.*, * from x, db.s.t", 1],
    ["select a from t union all select b from u order by 1 desc nulls last limit 10 offset 5", 1],
    ["select all from t group by all a having count(distinct a) > 1", 1],
    ["insert into t (a, b) select a, b from u insert into t (select 1)", 2],
    ["update t set a = 1, b = b + 1 where id = 3; delete from t", 2],
    [
      `create table if not exists s.t (
         id int not null primary key, unique (id), name varchar(20) default 'x',
         constraint pk primary key (id), foreign key (id) references u (id)
       ) with (fmt = 'x') create table if (unique int)`,
      2,
    ],
    ["alter table t add column c int; alter table if exists t drop column if exists c", 2],
    ["alter table t rename to u; alter table t alter column c set default 0", 2],
    ["drop table if exists a.b", 1],
    ["select X'0F', 0x1F, 1_000.5, .5e2, 'it''s', 1x, \"a b\", `c`, left, key from t", 1],
    ["select a is not distinct from b, cast(a as decimal(10, 2)), count(), - - 1", 1],
  ])("accepts %j and counts %i statements", (sql, statements) => {
    expect(dialect.validate(sql)).toEqual([]);
    expect(dialect.parse(sql).statements()).toHaveLength(statements);
  });

  // Most of these are valid in some dialects, but our small grammar does not cover them.
  it.each([
    "select count(*) from t",
    "select a from t cross join u",
    "select a from t join u join v on x",
    "select N'a'",
    "select cast(a as nvarchar(10))",
    "select date '2024-01-01'",
    "select a from t order by a offset 1 rows fetch next 2 rows only",
    "select a = b = c",
    "select a in ()",
    "select é, a$b",
    "select 'a\\'b'",
    "insert into t values (1)",
    "alter table t drop column a, drop column b",
    "create table t (a int default 1 not null)",
  ])("refuses the SQL %j", (sql) => {
    // One finding of any kind is enough here, so these cases say nothing about its place or
    // wording.
    expect(dialect.validate(sql)).not.toEqual([]);
  });

  it("marks the wrong word and says what would be valid there", () => {
    // The `c` is in column 12, so 11 spaces come before its caret. The `b` is no error, as it is
    // read as the alias of `a`.
    expectFindings(`
select a b c
           ^ 'c' is not valid at this position, expecting a keyword
from t`);
    expectFindings(`
select [a]
       ^ '[' is not valid at this position, expecting a keyword
         ^ ']' is not valid at this position`);
    // Only a column fits here, so the message does not end with "or a keyword".
    expectFindings(`
update t set = 1
             ^ '=' is not valid at this position, expecting an existing column`);
    // A missing word has no place of its own, so the finding marks the word that was found
    // instead.
    expectFindings(`
delete t
       ^ missing 'FROM' at 't'`);
  });

  // Braces would be replaced if the SQL went through `transform`, and the word "missing" could be
  // mistaken for the parser's own message about a missing token.
  it.each(["'{a}'", '"{or}"', "missing_total", "'missing x'"])(
    "quotes the wrong word %s unchanged in its message",
    (word) => {
      const messages = [`select a b ${word} from t`, `drop table t ${word}`].map(
        (sql) => dialect.validate(sql)[0]?.message,
      );
      // The quotes of the message are added to those of the word, so `'{a}'` appears as `''{a}''`.
      // What is expected instead may differ between the two statements, hence the partial match.
      expect(messages).toEqual(
        Array(2).fill(expect.stringContaining(`'${word}' is not valid at this position`)),
      );
    },
  );

  // The space at the end decides whether the message says what could follow. Without it, the last
  // word may still be unfinished.
  it.each([
    ["select a in (1, 2", "Statement is incomplete"],
    ["select f(a, b", "Statement is incomplete"],
    ["select case when a then b", "Statement is incomplete"],
    ["select a from", "Statement is incomplete"],
    ["select a from ", "Statement is incomplete, expecting an existing table or a keyword"],
    ["create table ", "Statement is incomplete, expecting a new table or a keyword"],
  ])("reports that %j is incomplete", (sql, message) => {
    // The finding begins just after the text and is as long as the name of the end token. For
    // `select a from`, with 13 characters, it goes from column 14 to 19.
    expect(dialect.validate(sql)).toEqual([
      {
        startLine: 1,
        endLine: 1,
        startColumn: sql.length + 1,
        endColumn: sql.length + 1 + "<EOF>".length,
        message,
      },
    ]);
  });

  it("finds errors in the statements after a broken one, but none in comments", () => {
    expectFindings(`
select 1; selec 2;
          ^^^^^ 'selec' is not valid at this position, expecting a keyword
select 3; selec 4
          ^^^^^ 'selec' is not valid at this position, expecting a keyword`);
    // The quote and the semicolon in the comment must neither open a string nor end the statement.
    // `selec` continues the first line as the alias of 1, so the error is at the 2.
    expectFindings(`
select 1 -- that's it; no more
selec 2
      ^ '2' is not valid at this position, expecting a keyword`);
  });

  it("reports a text that is nested too deeply, and checks the next one as usual", () => {
    const nested = `select ${"(select ".repeat(20_000)}`;
    expect(dialect.validate(nested)).toEqual([
      {
        startLine: 1,
        endLine: 1,
        startColumn: 1,
        endColumn: 2,
        message: "Statement is nested too deeply",
      },
    ]);
    // These run on the same dialect to show that the failure leaves nothing behind: a valid text
    // has no finding, and a broken one has its own again.
    expect(dialect.validate("select (select 1)")).toEqual([]);
    expect(dialect.validate("select (select 1")).toHaveLength(1);
  });

  it("finds no errors if `diagnostics` is false, but finds them if it is undefined", () => {
    expect(new GenericSqlDialect({ diagnostics: false }).validate("selec")).toEqual([]);
    // An option that is present but undefined has to act like one that was left out.
    expect(new GenericSqlDialect({ diagnostics: undefined }).validate("selec")).toHaveLength(1);
  });
});

describe("console output", () => {
  // Without this, the console would stay silent for later tests.
  afterEach(() => vi.restoreAllMocks());

  it("prints nothing, because a log must not contain pieces of SQL", () => {
    const printers = (["log", "info", "warn", "error"] as const).map((name) =>
      vi.spyOn(console, name).mockImplementation(() => {}),
    );
    for (const sql of [
      "selec 'secret'",
      "select 1; selec 'secret'; selec",
      "select 'secret' from ",
    ]) {
      // ANTLR's default listener writes syntax errors to the console, and such a message quotes
      // the SQL. Both calls are made because each of them can parse the text.
      dialect.validate(sql);
      dialect.parse(sql);
    }
    for (const printer of printers) expect(printer).not.toHaveBeenCalled();
  });
});

// The parentheses on the right come from `grouping`, not from the SQL. In the last case the first
// `and` belongs to `between`, and only the second one joins two conditions.
it.each([
  ["a or b and c", "(a or (b and c))"],
  ["not a = 1 and b and c", "(((not (a (= 1))) and b) and c)"],
  ["-a * b - c - d", "((((- a) * b) - c) - d)"],
  ["a || b + c * d", "(a || (b + (c * d)))"],
  ["a between 1 and 2 and b", "((a (between 1 and 2)) and b)"],
])("the expression %s is grouped as %s", (expression, grouped) => {
  expect(grouping(dialect.parse(`select ${expression}`).statements(0)!)).toBe(
    `(select ${grouped})`,
  );
});

// Directly after `t`, the word `left` is taken as its alias; after `as x` it belongs to the join.
// Of two `on` in a row, the first goes with the inner join. The limit belongs to the second
// select, not to the union, and the single parentheses around that result are tokens of the SQL.
it.each([
  ["from t left join u on c", "(from ((t left) join u on c))"],
  ["from t as x left join u on c", "(from ((t as x) left join u on c))"],
  ["from a join b on x join c on y", "(from ((a join b on x) join c on y))"],
  ["from a join b join c on x on y", "(from (a join (b join c on x) on y))"],
  [
    "from (select 1 union select 2 limit 3)",
    "(from (( ((select 1) union (select 2 (limit 3))) )))",
  ],
])("the clause %s is grouped as %s", (from, grouped) => {
  expect(grouping(dialect.parse(`select 1 ${from}`).statements(0)!)).toBe(`(select 1 ${grouped})`);
});

// After a dot, `true` is a column name. One pair of parentheses belongs to the subquery itself, so
// only a second pair makes a parenthesized expression.
it.each([
  ["coalesce(a, b)", "FunctionCallContext"],
  ["true", "BooleanLiteralContext"],
  ["t.true", "ColumnReferenceContext"],
  ["(select 1)", "SubqueryExpressionDefaultContext"],
  ["((select 1))", "ParenthesizedExpressionContext"],
])("the expression %s is parsed as a %s", (sql, kind) => {
  expect(kinds(dialect.parse(`select ${sql}`))).toContain(kind);
});

describe("the parser library with our grammar", () => {
  // A semicolon stays with the statement it ends, the one inside the string does not split, and
  // `select` starts a new statement without any semicolon.
  it("splits a text into statements", () => {
    const statements = dialect.splitSQLByStatement("select ';'; drop table t select 2");
    expect(statements?.map(({ text }) => text)).toEqual([
      "select ';';",
      "drop table t",
      "select 2",
    ]);
  });

  it("splits a text at the right place after an emoji", () => {
    // An emoji is one character but takes two places in a JavaScript string. The first statement
    // has 24 characters in 26 places, so cutting it at 24 would lose its last two.
    const sql = "select '🙂🙂' from orders; drop table t";
    expect(dialect.splitSQLByStatement(sql)?.map(({ text }) => text)).toEqual([
      "select '🙂🙂' from orders;",
      "drop table t",
    ]);
    expect(dialect.getAllEntities(sql)?.[0]).toMatchObject({ text: "orders" });
  });

  it("suggests tables, columns and keywords at the caret", () => {
    const suggestionsAtEnd = (sql: string) =>
      dialect.getSuggestionAtCaretPosition(sql, { lineNumber: 1, column: sql.length + 1 });
    // The caret touches the `t`, so the whole path counts as the word being typed, including its
    // dot. After a space, as in the next case, no word has begun.
    expect(suggestionsAtEnd("select a from db.t")?.syntax).toMatchObject([
      { syntaxContextType: "table", wordRanges: [{ text: "db" }, { text: "." }, { text: "t" }] },
    ]);
    expect(suggestionsAtEnd("create table ")?.syntax).toMatchObject([
      { syntaxContextType: "tableCreate", wordRanges: [] },
    ]);
    expect(suggestionsAtEnd("update t set ")).toMatchObject({
      syntax: [{ syntaxContextType: "column", wordRanges: [] }],
      keywords: [],
    });
    expect(suggestionsAtEnd("select a from t where a = 1 ")?.keywords).toEqual(
      expect.arrayContaining(["ORDER", "ORDER BY", "AND"]),
    );
  });

  it("collects tables and query results with their columns", () => {
    const entities = dialect.getAllEntities(
      'select a, s.b, t.*, a + 1 c, "a b" from t; create table u (d int)',
    );
    // The columns are found inside their query result or table, not beside it in the list. Their
    // text keeps the alias and the original spaces.
    expect(entities).toMatchObject([
      { entityContextType: "table", text: "t" },
      {
        entityContextType: "queryResult",
        columns: [
          { text: "a", declareType: ColumnDeclareType.LITERAL },
          { text: "s.b", declareType: ColumnDeclareType.LITERAL },
          { text: "t.*", declareType: ColumnDeclareType.ALL },
          { text: "a + 1 c", declareType: ColumnDeclareType.EXPRESSION },
          { text: '"a b"', declareType: ColumnDeclareType.EXPRESSION },
        ],
      },
      { entityContextType: "tableCreate", text: "u", columns: [{ text: "d int" }] },
    ]);
  });

  it("tells whether the caret is at the beginning of a statement", () => {
    const begins = (sql: string) =>
      dialect.getSemanticContextAtCaretPosition(sql, { lineNumber: 1, column: sql.length + 1 })
        .isStatementBeginning;
    expect(begins("select 1; ")).toBe(true);
    // A new statement could follow here without a semicolon, but the caret still counts as being
    // inside the first one.
    expect(begins("select 1 ")).toBe(false);
  });
});

/**
 * `annotated` is SQL with the errors that are expected. A line that begins with "^" is an error in
 * the line of SQL above it.
 */
function expectFindings(annotated: string): void {
  // The text must start with a line break, which is cut off here; otherwise the first character of
  // the SQL would be lost.
  const lines = annotated.slice(1).split("\n");
  const sql = lines.filter((line) => !/^ *\^/.test(line));
  const findings = dialect.validate(sql.join("\n"));
  // Builds the annotated text again from the real findings. Comparing all of it means that an
  // unexpected or missing finding fails the test, as does a wrong column.
  const found = sql.flatMap((line, index) => [
    line,
    ...findings
      .filter(({ startLine }) => startLine === index + 1)
      .map(
        ({ startColumn, endColumn, message }) =>
          `${" ".repeat(startColumn - 1)}${"^".repeat(endColumn - startColumn)} ${message}`,
      ),
  ]);
  expect(found).toEqual(lines);
}

/** The SQL with parentheses around each node of the syntax tree that has several children. */
function grouping(tree: ParseTree): string {
  // Nodes without any text, such as an optional part that is absent, give an empty string and are
  // dropped.
  const children = childrenOf(tree).map(grouping).filter(Boolean);
  if (tree instanceof TerminalNode) return tree.getText();
  // A node with one child passes that child's text on, so a chain of such nodes around `1` still
  // gives `1`.
  return children.length > 1 ? `(${children.join(" ")})` : (children[0] ?? "");
}

function kinds(tree: ParseTree): string[] {
  return [tree.constructor.name, ...childrenOf(tree).flatMap(kinds)];
}

function childrenOf(tree: ParseTree): ParseTree[] {
  return Array.from({ length: tree.getChildCount() }, (_, index) => tree.getChild(index)!);
}
