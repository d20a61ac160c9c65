/*
 * Checks the shape of the SQL prompt for each supported dialect, and the refusal of unknown keys.
 * The shape test takes the finished text apart again at its blank lines and then at its line
 * breaks, so it sees what an agent reads and not the profiles behind it. Two further tests pin
 * down that `local` borrows the PostgreSQL rules, and that the key check and the prompt builder
 * agree on what is unsupported.
 */
import { describe, expect, it } from "vitest";
import { isSupportedSqlDialect, SQL_DIALECTS } from "./dialect-keys.ts";
import { buildSqlDialectPrompt, UnsupportedSqlDialectError } from "./dialect-profiles.ts";

describe("buildSqlDialectPrompt", () => {
  it.each(SQL_DIALECTS)("the prompt for %s has four blocks, with a tip or rule per line", (key) => {
    // Blank lines separate the blocks, so a tip or rule that contained one would leave something
    // in `more` and fail the next check.
    const [opening, selectFirst, tips, rules, ...more] = buildSqlDialectPrompt(key).split("\n\n");
    expect(more).toEqual([]);
    expect(opening).toMatch(/^Output should be only valid .+ SQL\.$/);
    expect(selectFirst).toContain("only when explicitly asked to");
    // The dot does not match a line break, so the freshness tip must come first, on a line of its
    // own, with at least one more tip after it.
    expect(tips).toMatch(/^Do not assume data is fresh.+\n./);

    const lines = rules!.split("\n");
    expect(lines.at(0)).toBe(`<${key}_rules>`);
    expect(lines.at(-1)).toBe(`</${key}_rules>`);
    // Without the two tag lines, the first rule has index 0 and must contain "1. ". A rule that
    // ran over two lines would add a line without its number.
    lines.slice(1, -1).forEach((line, index) => expect(line).toMatch(`${index + 1}. `));
  });

  it("the prompt for `local` has the rules of PostgreSQL, but in a tag named after `local`", () => {
    // Replacing the name changes the opening and the closing tag. All else must be equal, even the
    // display name PostgreSQL in the first sentence.
    expect(buildSqlDialectPrompt("local")).toBe(
      buildSqlDialectPrompt("postgres").replaceAll("postgres_rules", "local_rules"),
    );
  });
});

// Keys are case-sensitive, so "Postgres" fails. "toString" and "__proto__" are names that plain
// objects inherit, and they must not pass for dialects.
it.each(["duckdb", "Postgres", "", "toString", "__proto__"])(
  "%j is not a supported dialect, and causes an error that names it",
  (key) => {
    expect(isSupportedSqlDialect(key)).toBe(false);
    expect(() => buildSqlDialectPrompt(key)).toThrow(
      new UnsupportedSqlDialectError({
        message: `Unsupported database type: ${key}`,
        dbType: key,
      }),
    );
  },
);
